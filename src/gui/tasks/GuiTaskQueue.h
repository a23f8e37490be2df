#pragma once

#include "foundation/String.h"

#include <functional>

namespace osmara {

// Work for the main thread: everything that needs OpenGL or changes what a frame shows. The root runs it at the start
// of each frame. A task's name is "Class::Method" of what it does; a task that throws is logged and dropped.
void PostToGuiThread(String name, std::function<void()> task);

// Like PostToGuiThread, but replaces the function of a task with this name that is still waiting. For work that may be
// posted more often than frames are drawn.
void PostToGuiThreadUnique(String name, std::function<void()> task);

// If this is called on the main thread, runs the task immediately. Otherwise does the same as PostToGuiThread.
void RunOnGuiThread(String name, std::function<void()> task);
bool IsGuiThread();

// Call this only on the main thread, once a frame. Tasks that are posted by a task run in the same call. Those that
// other threads post in the meantime wait for the next call, so that a busy worker cannot delay a frame.
void RunGuiTasks();

}
