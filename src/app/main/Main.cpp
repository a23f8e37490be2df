#include "app/Application.h"

int main(int count, char** arguments)
{
    return osmara::RunProgram(count, arguments, __DATE__ " " __TIME__);
}
