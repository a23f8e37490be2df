#pragma once

#include "foundation/String.h"

#include <cstdint>
#include <vector>

namespace osmara {

inline int ScreenshotCount = 0;   // main thread, like the next
inline String LastScreenshotPath;

// What is in the window, top row first, with three bytes a pixel.
struct Picture {
    int width = 0, height = 0;
    std::vector<uint8_t> pixels;
};

// From the lower left corner on. The width is rounded up to a multiple of 4.
Picture ReadWindow(int width, int height, unsigned readBuffer);

// Writes "Screen DATE TIME COUNT.tiff", or the given name with that ending, and counts it. The folder is the program's
// when it is empty. Returns the full path; an empty text when it could not be written.
String SaveScreenshot(const Picture& picture, const String& folder = "", const String& fileName = "");

}
