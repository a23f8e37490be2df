#pragma once

#include <string>

namespace osmara {

// The desktop's clipboard, in UTF-8.
std::string ReadClipboard();             // main thread; empty when it holds no text
void WriteClipboard(std::string text);   // any thread; the main thread carries it out
// Main thread. Empties it, if this text was written here and nobody has copied anything since.
void WithdrawFromClipboard(const std::string& text);

}
