#pragma once

#include "foundation/String.h"

#include <functional>

namespace osmara {

// Work for the main thread: everything that needs OpenGL or changes what a frame shows. The root runs it at the start
// of each frame. A task's name is "Class::Method" of what it does; a task that throws is logged and dropped.
void PostToGuiThread(String name, std::function<void()> task);

// The same, but a waiting task of this name gets the new function instead: for work that may come faster than frames.
void PostToGuiThreadUnique(String name, std::function<void()> task);

// At once when this is the main thread, else as a task.
void RunOnGuiThread(String name, std::function<void()> task);
bool IsGuiThread();

// Main thread only, once a frame. What a task posts runs in the same call; what other threads post meanwhile waits for
// the next one, so that a busy worker cannot hold up a frame.
void RunGuiTasks();

}
