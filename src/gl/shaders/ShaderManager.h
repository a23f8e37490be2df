#pragma once

#include "foundation/String.h"
#include "gl/shaders/Shader.h"

#include <memory>
#include <vector>

namespace osmara {

// The shader library: the definitions among the embedded texts, in the order of their numbers, and the programs that
// are made of them.
//
//     <Shader Name="Solid Lighted" Type="Full">
//       <Vert><![CDATA[ ... ]]></Vert>  <Geom VertexCount="2" InputType="4" OutputType="3">...</Geom>  <Frag>...</Frag>
//     </Shader>
//
// "Full" definitions are compiled; "Header" ones are there to be included, by a line such as
//     //@include "Header Phong"
// which takes the header's text for the same stage (a geometry text takes the fragment text).
class ShaderManager {
public:
    struct ShaderInfo {
        enum Type { Other, Header, Full };
        Type type = Other;
        String name;
        ShaderSource source;   // includes not expanded
        GeometryLayout layout;
        std::shared_ptr<Shader> shader;   // empty until compiled once
    };

    bool ParseDefinition(const String& document);
    bool CompileAll();   // goes on after a failure; false when there was one
    bool Compile(ShaderInfo& info);

    std::shared_ptr<ShaderInfo> FindInfo(const String& name) const;   // the first of that name
    // Ask for it anew after LoadShaders only: a program that is compiled again stays the same object.
    std::shared_ptr<Shader> GetShader(const String& name) const;
    const std::vector<std::shared_ptr<ShaderInfo>>& Definitions() const { return definitions; }

    // The texts with every include replaced. One that names nothing, or a header that it stands in, is logged and
    // stays.
    ShaderSource ExpandIncludes(const ShaderSource& source) const;

private:
    std::vector<std::shared_ptr<ShaderInfo>> definitions;
};

inline std::atomic<int> CompiledProgramCount = 0;   // what was drawn with an earlier count may look different now

inline std::shared_ptr<ShaderManager> GlobalShaderManager;

// Reads and compiles the whole library. A program that does not compile stays in it, unlinked.
bool LoadShaders();

std::shared_ptr<Shader> FindLinkedShader(const String& name);   // of the global library; null unless it can be used

}
