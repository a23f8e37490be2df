#pragma once

namespace osmara {

// Stores the options in Settings, or ignores all of them if one is unknown. Returns true if the program should end,
// because the user only asked for help.
bool ParseCommandLine(int argumentCount, char** arguments);

}
