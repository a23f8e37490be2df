#pragma once

namespace osmara {

// Writes into the log what the OpenGL driver offers. Changes nothing.
void LogOpenGLCapabilities();

}
