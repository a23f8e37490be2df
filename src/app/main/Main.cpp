#include "app/Application.h"
#include "platform/Memory.h"

int main(int count, char** arguments)
{
    osmara::UseLargePages(arguments);
    return osmara::RunProgram(count, arguments, __DATE__ " " __TIME__);
}
