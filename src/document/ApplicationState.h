#pragma once

#include <atomic>

namespace osmara {

inline std::atomic<bool> AppRunning = true;             // cleared, the main loop ends after its pass
inline std::atomic<bool> ScreenshotRequested = false;   // of the next frame

}
