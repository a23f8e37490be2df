#pragma once

#include <atomic>

namespace osmara {

inline std::atomic<bool> AppRunning = true;             // if false, the main loop ends after the current frame
inline std::atomic<bool> ScreenshotRequested = false;   // if true, the next frame is saved as a screenshot

}
