#pragma once

#include "gl/GLScopes.h"

#include <memory>

namespace osmara {

class Control;

// Confines drawing to a control until the scope ends. The stencil form is for the control that is being drawn.
void BeginStencilClip(GLAttribScope& scope, const Control& control);
void BeginScissor(GLAttribScope& scope, const std::shared_ptr<Control>& control);
void BeginScissor(GLAttribScope& scope, const std::shared_ptr<Control>& control, int width, int height);   // less of it

}
