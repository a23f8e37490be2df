#pragma once

#include "foundation/String.h"

#include <functional>

namespace osmara {

// Work that must not hold up the main thread. By custom a task has the name of the method that it runs
// ("SaveFileDialog::Start"); "Start: " and "Stop: " with that name stand in the log around it, and "Crashed: " when it
// threw. An exception never reaches further than its own task. Any thread may post, also before the workers run.
struct NamedTask {
    String name;
    std::function<void()> function;
};

// Each of the two workers runs its tasks one at a time, in the order in which they were posted.
void PostBackgroundOpenGLTask(String name, std::function<void()> function);    // with an OpenGL context; dialogs too
void PostBackgroundRegularTask(String name, std::function<void()> function);   // without one
void RunDetachedTask(String name, std::function<void()> function);             // at once, on a thread of its own

// The function makes the worker's context current on the new thread, and says whether that went well.
void StartBackgroundOpenGLTask(std::function<bool()> makeContextCurrent);
void StartBackgroundRegularTask();

// For the end of the program. No further task starts, those still queued are dropped, and the regular worker, the
// detached tasks and the OpenGL worker are waited for, in this order. When the time is over the tasks that still run
// are logged, and the result is false: the program must then leave without destroying its statics.
bool StopBackgroundTasks(int milliseconds);

// True from the first moment of StopBackgroundTasks on. Tasks that take long look at it now and then, or at IsStopped
// (foundation/StopFlag.h) where their result may have become unwanted.
bool ProgramIsEnding();

}
