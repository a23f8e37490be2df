#pragma once

#include "foundation/Color.h"
#include "gl/GLName.h"

#include <string>

namespace osmara {

// OpenGL without a window or a display, for tests and small trial programs.

// Makes the main context, once for the process, and leaves it current on the thread that called first.
void StartOffscreenGL();

// A context that shares its objects with the main one, current on this thread for as long as this lives.
class OffscreenWorkerContext {
public:
    OffscreenWorkerContext();
    ~OffscreenWorkerContext();
    OffscreenWorkerContext(const OffscreenWorkerContext&) = delete;
    OffscreenWorkerContext& operator=(const OffscreenWorkerContext&) = delete;

private:
    void* context;
};

// Stands for the screen while it lives (see gl/ScreenTarget.h): black at first, and drawn in pixels with (0, 0) at the
// top left, as the GUI is.
class OffscreenScreen {
public:
    OffscreenScreen(int width, int height);
    ~OffscreenScreen();
    OffscreenScreen(const OffscreenScreen&) = delete;
    OffscreenScreen& operator=(const OffscreenScreen&) = delete;

    void Bind() const;   // with viewport and projection, as at the beginning
    void Clear(const Color& color) const;
    Color At(int x, int y) const;               // from the top left
    bool Save(const std::string& file) const;   // a PNG to look at; a real path

private:
    int width, height;
    FramebufferName framebuffer;
    TextureName color, depthStencil;
    unsigned outerFramebuffer, outerDrawBuffer;
};

// Fills GuiFont, SmallFont and FixedFont as the program does at its start.
bool LoadOffscreenFonts();

}
