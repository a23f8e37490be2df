#pragma once

namespace osmara {

// Turns the program's options into Settings. One unknown option makes it ignore all others. True when only help was
// asked for: it is printed then, and the program should end.
bool ParseCommandLine(int argumentCount, char** arguments);

}
