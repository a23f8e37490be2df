#include "app/Application.h"

#include "foundation/BuildTime.h"
#include "foundation/Log.h"
#include "foundation/Paths.h"
#include "platform/MiniDumper.h"
#include "platform/Process.h"

#include <bit>

namespace osmara {

int RunProgram(int, char**, const char* buildTime)
{
    IgnoreBrokenPipes();
    SetCurrentDirectory(ProgramFolder());
    GetBaseDirectory();
    SetBuildTime(buildTime);
    StartLog("View");
    Log("Version: " + BuildTime());
    Log("Current Working Directory: " + BaseDirectory);
    Log(String("Endianness: ") + (std::endian::native == std::endian::big ? "Big" : "Little"));
    const MiniDumper crashReports;
    return 0;
}

}
