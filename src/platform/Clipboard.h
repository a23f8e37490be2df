#pragma once

#include <string>

namespace osmara {

// The desktop's clipboard, in UTF-8.
std::string ReadClipboard();             // main thread; empty when it holds no text
void WriteClipboard(std::string text);   // any thread; the main thread carries it out
// Main thread. Only if the former text was written here and nobody has copied anything since.
void ReplaceOnClipboard(const std::string& former, const std::string& text);

}
