// The part of Control that draws, and that finds the position of a control in the window.

#include "gui/Control.h"

#include "gui/ControlClip.h"
#include "gui/ControlDrawingScope.h"
#include "gui/Drawing.h"
#include "gui/HeadControl.h"
#include "gui/WindowGeometry.h"

#include <GL/glew.h>
#include <glm/vec2.hpp>
#include <optional>

namespace osmara {

// The first child is in front of the others, and so is drawn last. Children outside the visible area are skipped.
static void RenderChildren(const Control& parent, const ControlDrawingScope& scope)
{
    const auto children = parent.GetChildren();
    for (auto child = children.rbegin(); child != children.rend(); ++child)
        if (scope.IsInVisibleArea(**child))
            (*child)->Render();
}

// Draws this control and everything below it, each control in its own coordinates. An override of this function must
// also begin with a ControlDrawingScope, which moves the origin to the control's top left corner.
void Control::Render()
{
    if (hidden || width <= 0 || height <= 0)
        return;
    ControlDrawingScope scope(*this);
    {
        GLAttribScope clip;   // ends with this block, so that the border is not clipped
        if (clipChildren) {
            BeginStencilClip(clip, *this);
            scope.SetVisibleArea(width, height);
        }
        if (fillBackground)
            FillRect(backgroundColor);
        if (drawBeforeChildren)
            Draw();
        RenderChildren(*this, scope);
        if (!drawBeforeChildren)
            Draw();
        DrawOverlay();
    }
    if (drawBorder)
        DrawBorder(borderColor);
    OfferTooltip();
}

void Control::DrawBorder(const Color& color)
{
    SetGuiColor(IsMouseOver() ? hoverBorderColor : color);
    DrawOutline(width, height);
}

void Control::FillRect(const Color& color)
{
    SetGuiColor(color);
    FillBox(0, 0, width, height);
}

// Draws the OpenGL texture with this name, stretched over the control. The first row of its data is drawn at the
// bottom.
void Control::DrawTexture(const int& textureId)
{
    const Texturing2D texturing;
    SetGuiColor(Color::White);   // the texture keeps its own colours
    glBindTexture(GL_TEXTURE_2D, textureId);
    glBegin(GL_TRIANGLE_FAN);
    glTexCoord2i(0, 1);
    glVertex2i(0, 0);
    glTexCoord2i(0, 0);
    glVertex2i(0, height);
    glTexCoord2i(1, 0);
    glVertex2i(width, height);
    glTexCoord2i(1, 1);
    glVertex2i(width, 0);
    glEnd();
}

// Returns (0, 0) for a control that is not below the root.
static glm::ivec2 FindCornerBelowRoot(HeadControl& root, const std::shared_ptr<Control>& control)
{
    const auto path = root.GetPathTo(control);
    if (path.empty())
        return glm::ivec2(0);
    // The control's position is relative to its parent. So the corner of the GUI is converted to the same coordinates,
    // as the position of a mouse event, and the result is the distance between both corners.
    const MouseEventArgs guiCorner(0, 0);
    const MouseEventArgs guiCornerInParent = Control::ToChildCoordinates(guiCorner, path, control);
    return glm::ivec2(control->GetLeft() - int(guiCornerInParent.x), control->GetTop() - int(guiCornerInParent.y));
}

// Returns the control's top left corner in GUI pixels, measured from the top left of the GUI, or nullopt if there is no
// root.
static std::optional<glm::ivec2> FindCornerInGui(const std::shared_ptr<Control>& control)
{
    const ControlDrawingScope* const scope = ControlDrawingScope::Current();
    const bool isBeingDrawn = scope && &scope->control == control.get();
    if (isBeingDrawn)
        return glm::ivec2(scope->x, scope->y);   // known without a search
    if (const auto root = RootControl.Get())
        return FindCornerBelowRoot(*root, control);
    return {};
}

int GetControlWindowX(const std::shared_ptr<Control>& control)
{
    const auto corner = FindCornerInGui(control);
    return corner ? corner->x + CurrentTileColumn() * GuiWidth() : 0;
}

int GetControlWindowTop(const std::shared_ptr<Control>& control)
{
    const auto corner = FindCornerInGui(control);
    return corner ? GuiHeight() - corner->y + CurrentTileRow() * GuiHeight() : 0;
}

int GetControlWindowY(const std::shared_ptr<Control>& control)
{
    return GetControlWindowTop(control) - control->GetHeight();
}

}
