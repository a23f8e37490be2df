#pragma once

#include "foundation/String.h"
#include "gl/GLName.h"

#include <memory>

namespace osmara {

// A program made of texts that come with the code that uses it: text, the GUI's last pass, the texture viewer. Users
// bind it with UseProgram and set uniforms by location themselves.
//
// The texts may be written on one line: a line break is put after every ; { and }, also inside comments, so keep those
// three out of // comments.
class glShader {
public:
    // A stage whose text is shorter than two characters is left out.
    bool Compile(const String& vertex, const String& geometry, const String& fragment);

    ProgramName program;
    bool linked = false;
    String lastError;   // what the driver said of the stage that failed

private:
    void ReportError(const String& driverLog);
};

// Needs a current context. Read linked to know whether the program can be used.
std::shared_ptr<glShader> MakeGLShader(const String& vertex, const String& geometry, const String& fragment);

}
