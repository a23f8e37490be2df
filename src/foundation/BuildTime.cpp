#include "foundation/BuildTime.h"

namespace osmara {

static String& Text()
{
    static String& text = *new String;   // never destroyed: threads may still log while the process ends
    return text;
}

const String& BuildTime()
{
    return Text();
}

void SetBuildTime(const String& text)
{
    Text() = text;
}

}
