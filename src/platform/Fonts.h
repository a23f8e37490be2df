#pragma once

#include <string>
#include <vector>

namespace osmara {

struct FontEntry {
    std::string name;
    std::string file;   // a native path
};

// The typefaces that the program asks for, and the font files that replace them on this system. FindFontFile takes the
// first name that contains the requested text, so "Arial" must come before "Arial Bold".
std::vector<FontEntry> FontTable();

}
