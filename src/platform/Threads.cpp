#include "platform/Threads.h"

#include <atomic>

namespace osmara {

int ThreadNumber()
{
    static constinit std::atomic<int> last{0};
    thread_local const int number = ++last;
    return number;
}

static const int mainThread = ThreadNumber();

}
