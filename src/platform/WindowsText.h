#pragma once

#include <string>
#include <string_view>

namespace osmara {

// Texts inside the program are Windows-1252; the system speaks UTF-8.
std::string Utf8FromWindows1252(std::string_view text);
std::string Windows1252FromUtf8(std::string_view text);   // "?" for what has no counterpart
bool IsUtf8(std::string_view text);
char32_t CodePointOf(unsigned char windows1252);

}
