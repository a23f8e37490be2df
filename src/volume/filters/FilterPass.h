#pragma once

#include "gl/shaders/glComputeShader.h"

#include <glm/vec2.hpp>
#include <glm/vec3.hpp>

#include <span>
#include <variant>

namespace osmara {

class BasicVolumeTexture;

// What all filters on the graphics card share. They need a current context, and take everything outside a volume as 0.
//
// A filter's output is a volume of the input's dimensions, usually from CreateScratch. Its texture is written or
// exchanged without a lock: let it join the scene only when it is finished. An input may be on the screen meanwhile.
//
// A filter says false, and leaves its output as it was, when a volume is missing or not uploaded, when one has other
// dimensions or another format than the filter needs, when its program did not compile, when there is no room for its
// working textures, and when it is stopped (IsStopped) in the midst of its passes.

using FilterProgram = std::shared_ptr<glComputeShader>;
using FilterVolume = std::shared_ptr<BasicVolumeTexture>;

// A texture, and the format in which a program reads or writes it.
struct FilterImage {
    FilterImage(unsigned newTexture, unsigned newFormat) : texture(newTexture), format(newFormat) {}
    FilterImage(const FilterVolume& newVolume, unsigned newFormat);

    unsigned texture;   // 0 for none
    unsigned format;
    FilterVolume volume;   // where the texture is a volume's
};

struct FilterUniform {
    const char* name;
    std::variant<int, float, glm::ivec2, glm::ivec3, glm::vec2, glm::vec3, std::span<const glm::vec3>> value;
};

using FilterImages = std::vector<FilterImage>;   // in the order of their units
using FilterUniforms = std::vector<FilterUniform>;

// Whether they are all there, in their formats, and the volumes among them of one size.
bool ImagesFit(const FilterImages& images);

// Runs the program for each texel of the last image, which is the one that it writes.
bool RunFilterPass(const FilterProgram& program, const FilterImages& images, const FilterUniforms& uniforms = {});

// Runs the program again and again on its own result, beginning with a copy of the input; the output takes over the
// texture of the last result. The program's images are the unchanging ones, the last result and the next.
bool RepeatFilterPass(const FilterProgram& program, const FilterVolume& input, const FilterVolume& output,
                      unsigned format, size_t passes, const FilterUniforms& uniforms,
                      const FilterImages& unchanging = {});

}
