#pragma once

#include "foundation/Color.h"

namespace osmara {

class GLTexture;
class TextMetrics;

// Small pieces that widgets are drawn from, in GUI pixels.

const TextMetrics& GuiMetrics();   // of the GUI's font; all lengths are 0 before there is one

void SetGuiColor(const Color& color);   // the current colour, with the GUI's opacity as its alpha

// For a text in somebody else's colour: itself, or what is left of it once it can be read on the ground of the forms.
Color ReadableColor(const Color& color);

void FillBox(double left, double top, double right, double bottom);
void DrawOutline(int width, int height);   // one pixel wide, from the origin

// The picture stretched over a box. Mirrored, its left and right or its top and bottom change places.
enum class Mirror { No, Horizontally, Vertically };
void DrawPicture(GLTexture& picture, double left, double top, double right, double bottom, Mirror mirror = Mirror::No);

// What stands beside the pointer must not be cut off by the list that it belongs to: lifts all clips while it lives.
class Unclipped {
public:
    Unclipped();
    ~Unclipped();
    Unclipped(const Unclipped&) = delete;
    Unclipped& operator=(const Unclipped&) = delete;

private:
    const bool stencil, scissor;
};

}
