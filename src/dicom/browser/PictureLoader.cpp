#include "dicom/browser/PictureLoader.h"

#include "foundation/Mutex.h"
#include "gui/RunGuarded.h"
#include "gui/Workers.h"

#include <deque>

namespace osmara {

namespace {

constexpr char name[] = "ImagesView::UpdateRenderImage";
constexpr int mostThreads = 4;

struct Tasks {
    Mutex lock;   // guards all below
    std::deque<std::function<void()>> wanted, ahead;
    int threadCount = 0;
};

Tasks& AllTasks()
{
    static auto& tasks = *new Tasks;   // threads may still look while the program ends
    return tasks;
}

std::function<void()> TakeTask()
{
    Tasks& tasks = AllTasks();
    MutexLock guard(tasks.lock);
    auto& queue = tasks.wanted.empty() ? tasks.ahead : tasks.wanted;
    if (queue.empty() || ProgramIsEnding()) {
        --tasks.threadCount;
        return {};
    }
    std::function<void()> task = std::move(queue.front());
    queue.pop_front();
    return task;
}

void Work()
{
    while (const std::function<void()> task = TakeTask())
        RunGuarded(name, task);
}

void Add(std::deque<std::function<void()>> Tasks::*queue, std::function<void()> task)
{
    Tasks& tasks = AllTasks();
    {
        MutexLock guard(tasks.lock);
        (tasks.*queue).push_back(std::move(task));
        if (tasks.threadCount == mostThreads)
            return;
        ++tasks.threadCount;
    }
    RunDetachedTask(name, Work);
}

}

void LoadPictureSoon(std::function<void()> task)
{
    Add(&Tasks::wanted, std::move(task));
}

void LoadPictureAhead(std::function<void()> task)
{
    Add(&Tasks::ahead, std::move(task));
}

}
