#pragma once

namespace osmara {

class Shader;

// The program that is bound in this thread's context: its name, and the Shader when it belongs to one. Both are empty
// while the fixed pipeline draws. Programs are bound through UseProgram or Shader::Enable only, so this is always true.
inline thread_local unsigned CurrentProgram = 0;
inline thread_local Shader* CurrentShader = nullptr;

void UseProgram(unsigned program);   // 0: the fixed pipeline

}
