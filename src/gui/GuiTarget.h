#pragma once

#include "foundation/Relaxed.h"
#include "gl/GLName.h"
#include "gl/shaders/glShader.h"

namespace osmara {

// Passed on to the program that lays the GUI over the scene, which does not use them: its tone mapping is off.
inline Relaxed<float> GuiExposure{1.0f}, GuiGamma{2.2f};

// An offscreen picture with several samples a pixel. Where nothing is drawn, it stays transparent.
class Framebuffer {
public:
    Framebuffer(int width, int height, int samples, bool hasDepth);

    bool Init(unsigned internalFormat);   // false when OpenGL refuses it; drawing to it then shows nothing

    const int width, height, samples;
    FramebufferName framebuffer;
    TextureName colorTexture, depthTexture;

private:
    const bool hasDepth;
};

// What the GUI is drawn into, to be laid over the scene when it is complete.
class GuiTarget {
public:
    void Begin();           // an empty picture of the window's size
    void Resume();          // the same one again, after others drew elsewhere
    void LayOverWindow();   // ends what Begin began
    bool IsDrawing() const { return drawing; }

private:
    std::unique_ptr<Framebuffer> target;
    std::shared_ptr<glShader> program;
    bool drawing = false;
};

}
