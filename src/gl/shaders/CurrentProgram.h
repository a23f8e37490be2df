#pragma once

namespace osmara {

class Shader;

// The OpenGL name of the shader program that this thread uses, or 0 for the fixed pipeline. If the program belongs to a
// Shader, CurrentShader points to it. Switch programs only with UseProgram or Shader::Enable.
inline thread_local unsigned CurrentProgram = 0;
inline thread_local Shader* CurrentShader = nullptr;

void UseProgram(unsigned program);   // 0: the fixed pipeline

}
