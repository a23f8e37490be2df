#pragma once

#include "foundation/StopFlag.h"
#include "gui/tasks/Workers.h"

#include <atomic>
#include <memory>

namespace osmara {

// For jobs that replace one another, such as searches of a folder: only the latest one should continue. May be used on
// any thread.
class LatestJob {
public:
    // Begins a new job. The returned flag becomes true when that job should stop: at the next Begin or Cancel, or when
    // the program ends. The flag may outlive this object.
    StopFlag Begin()
    {
        return [latest = latest, own = ++*latest] { return *latest != own || ProgramIsEnding(); };
    }
    void Cancel() { ++*latest; }

private:
    const std::shared_ptr<std::atomic<unsigned>> latest = std::make_shared<std::atomic<unsigned>>(0);
};

}
