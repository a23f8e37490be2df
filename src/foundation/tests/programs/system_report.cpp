#include "foundation/BuildTime.h"
#include "foundation/SystemReport.h"

#include <cstdio>

// Prints what the program tells support about this machine.
int main()
{
    osmara::SetBuildTime(__DATE__ " " __TIME__);
    std::fputs(osmara::GetSystemReport().c_str(), stdout);
}
