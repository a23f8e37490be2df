// Writes a "config.cfg" for a window that fills the screen into the current folder, unless one there tells a size.
// ./run.sh sets the program up with it, so that the first start has nothing to ask.

#include "foundation/Paths.h"
#include "gui/WindowConfiguration.h"

using namespace osmara;

int main()
{
    GetBaseDirectory();
    int width = 0, height = 0, scalePercent = 100, monitor = 0;
    ReadConfigFile(width, height, scalePercent, monitor);
    if (width > 0 && height > 0)
        return 0;
    int left = 0, top = 0;
    GetMonitorWorkArea(left, top, width, height, monitor);
    return WriteConfigFile(width, height, scalePercent, monitor) ? 0 : 1;
}
