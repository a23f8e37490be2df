#include "gui/tasks/AfterFrame.h"

#include "foundation/Mutex.h"
#include "gui/tasks/FrameRequest.h"
#include "gui/tasks/RunCatchingExceptions.h"

#include <utility>
#include <vector>

namespace osmara {

static constinit Mutex lock;   // guards Tasks

static std::vector<std::function<void()>>& Tasks()
{
    static std::vector<std::function<void()>> tasks;
    return tasks;
}

void PostAfterFrame(std::function<void()> task)
{
    MutexLock guard(lock);
    Tasks().push_back(std::move(task));
    RequestFrame();   // otherwise there might be no frame for a long time
}

// Tasks that are posted in the meantime wait for the next frame.
void RunTasksAfterFrame()
{
    std::vector<std::function<void()>> tasks;
    {
        MutexLock guard(lock);
        tasks.swap(Tasks());
    }
    for (const auto& task : tasks)
        RunCatchingExceptions("RunTasksAfterFrame", task);
}

}
