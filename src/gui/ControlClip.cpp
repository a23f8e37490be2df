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

void BeginScissor(GLAttribScope& scope, const std::shared_ptr<Control>& control, int width, int height)
{
    const float scaleX = GetGuiScaleX(), scaleY = GetGuiScaleY();
    scope.BeginScissorRect(static_cast<int>(scaleX * GetControlWindowX(control)),
                           static_cast<int>(scaleY * (GetControlWindowTop(control) - height)),
                           static_cast<int>(scaleX * width), static_cast<int>(scaleY * height));
}

}
