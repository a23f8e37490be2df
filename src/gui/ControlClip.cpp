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

// The control's position and size are in GUI pixels, measured from the top. OpenGL's scissor rectangle is in window
// pixels, and begins at its lower left corner.
void BeginScissor(GLAttribScope& scope, const std::shared_ptr<Control>& control, int width, int height)
{
    const float scaleX = GetGuiScaleX(), scaleY = GetGuiScaleY();
    const int bottom = GetControlWindowTop(control) - height;   // measured from the bottom of the window
    scope.BeginScissorRect(static_cast<int>(scaleX * GetControlWindowX(control)), static_cast<int>(scaleY * bottom),
                           static_cast<int>(scaleX * width), static_cast<int>(scaleY * height));
}

}
