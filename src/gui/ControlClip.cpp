#include "gui/ControlClip.h"

#include "gui/Control.h"
#include "gui/WindowGeometry.h"

namespace osmara {

void BeginStencilClip(GLAttribScope& scope, const Control& control)
{
    scope.BeginStencilClip(control.width, control.height);
}

void BeginScissor(GLAttribScope& scope, const std::shared_ptr<Control>& control)
{
    BeginScissor(scope, control, control->GetWidth(), control->GetHeight());
}

// Clips all drawing to the upper left part of the control, until the scope ends. Controls are measured in GUI pixels,
// but OpenGL's scissor rectangle in window pixels.
void BeginScissor(GLAttribScope& scope, const std::shared_ptr<Control>& control, int width, int height)
{
    // The lower left corner of the rectangle, measured from that of the window.
    const int left = GetControlWindowX(control), bottom = GetControlWindowTop(control) - height;
    const float scaleX = GetGuiScaleX(), scaleY = GetGuiScaleY();   // window pixels per GUI pixel
    scope.BeginScissorRect(static_cast<int>(scaleX * left), static_cast<int>(scaleY * bottom),
                           static_cast<int>(scaleX * width), static_cast<int>(scaleY * height));
}

}
