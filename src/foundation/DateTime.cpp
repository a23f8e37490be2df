#include "foundation/DateTime.h"

#include <chrono>
#include <ctime>

namespace osmara {

DateTime DateTime::Now()
{
    return DateTime(std::time(nullptr));
}

// Takes the patterns of strftime. The result is in UTC, and empty if it would have 64 characters or more.
String DateTime::Format(const char* pattern) const
{
    const time_t time = seconds;
    tm utc;
    if (!gmtime_r(&time, &utc))   // a year beyond what the system knows
        return {};
    char text[64];
    const size_t length = strftime(text, sizeof text, pattern, &utc);   // 0 if the text is too long
    return String(length, text);
}

int64_t Milliseconds()
{
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

}
