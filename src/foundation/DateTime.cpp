#include "foundation/DateTime.h"

#include <chrono>
#include <ctime>

namespace osmara {

DateTime DateTime::Now()
{
    return DateTime(std::time(nullptr));
}

String DateTime::Format(const char* pattern) const
{
    const time_t time = seconds;
    tm parts;
    if (!gmtime_r(&time, &parts))
        return {};
    char text[64];
    return String(strftime(text, sizeof text, pattern, &parts), text);
}

int64_t Milliseconds()
{
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

}
