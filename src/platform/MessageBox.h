#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace osmara {

// A message box of the system, for the time before the program can draw one of its own. It returns the index of the
// pressed button, or nothing if the box was closed or can't be shown. A variable, so that a test can answer instead of
// the user.
extern std::function<std::optional<int>(const std::string& caption, const std::string& text,
                                        const std::vector<std::string>& buttons)>
    ShowSystemMessageBox;

}
