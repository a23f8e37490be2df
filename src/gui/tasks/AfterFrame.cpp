#include "gui/tasks/AfterFrame.h"

#include "foundation/Mutex.h"
#include "gui/tasks/FrameRequest.h"
#include "gui/tasks/RunCatchingExceptions.h"

#include <utility>
#include <vector>

namespace osmara {

static constinit Mutex waitingTasksLock;   // guards WaitingTasks

static std::vector<std::function<void()>>& WaitingTasks()
{
    static std::vector<std::function<void()>> tasks;
    return tasks;
}

void PostAfterFrame(std::function<void()> task)
{
    MutexLock guard(waitingTasksLock);
    WaitingTasks().push_back(std::move(task));
    RequestFrame();   // otherwise there might be no frame for a long time
}

// The main loop calls this as soon as a frame is on the screen. Tasks that are posted in the meantime wait for the next
// frame.
void RunTasksAfterFrame()
{
    std::vector<std::function<void()>> tasks;
    {
        MutexLock guard(waitingTasksLock);
        tasks.swap(WaitingTasks());
    }
    for (const auto& task : tasks)
        RunCatchingExceptions("RunTasksAfterFrame", task);
}

}
