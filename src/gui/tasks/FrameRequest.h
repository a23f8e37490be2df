#pragma once

#include <atomic>
#include <cstddef>

namespace osmara {

class Control;

// Drawing a frame is what costs, above all without a graphics card, so the main loop does it only when something may
// look different. It finds out by itself
// - that one of the controls on the screen has another place, state, colour or text (LookOf);
// - that something ran which may have changed anything: a handler of mouse or keys, a GUI task, a worker's task, or a
//   message to the window.
// So only two have to ask for frames: what is drawn by the clock, as long as it moves, and what shows pictures that
// others draw at any time. One that forgets it is seen seconds late, and after a long rest up to a minute.
inline std::atomic<unsigned> FrameRequests = 0;

inline void RequestFrame()   // any thread
{
    FrameRequests.fetch_add(1, std::memory_order_release);
}

// For what moves only to show that there is work going on. Each frame holds that work up, so this one comes when all of
// them take no more than a fifth of the time.
inline std::atomic<bool> IsFrameWantedBesideWork = false;

inline void RequestFrameBesideWork()   // any thread
{
    IsFrameWantedBesideWork = true;
}

// A number that is another one when a control or anything below it looks different. What is hidden or out of sight does
// not count.
size_t LookOf(const Control& control);

}
