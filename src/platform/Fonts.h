#pragma once

#include <string>
#include <vector>

namespace osmara {

struct FontEntry {
    std::string name;
    std::string file;   // a real path
};

// The faces that the program asks for, with the files that stand in for them here. The first name that contains a text
// wins, so a plain face stands before its bold one.
std::vector<FontEntry> FontTable();

}
