// Mouse events over the scene on their way to the views.

#include "template/DataSynk.h"

#include "document/Features.h"
#include "gl/textures/FrameBufferObject.h"
#include "gui/HeadControl.h"
#include "gui/WindowGeometry.h"
#include "gui/input/Cursor.h"
#include "structures/ElementManager.h"

namespace osmara {
namespace {

ViewPlane SlicePlane(const std::shared_ptr<BodyArea>& area)
{
    return area ? area->GetMatrices().flatPlane : ViewPlane();
}

// The point that the 2D view shows at the pointer, in the space of the views.
glm::dvec3 PointOnSlice(const BodyArea& area, const CurrentDrawSettings& settings, const MouseEventArgs& event)
{
    const MouseEventArgs pixel = GuiToWindow(event);
    const TemplateMatrices matrices = area.GetMatrices();
    const glm::dvec4 inPicture(pixel.x - settings.ViewOffsetX, pixel.y - settings.ViewOffsetY, 0, 1);
    const glm::dvec4 point = glm::inverse(matrices.flatViewMatrix * matrices.flatRotationMatrix) * inPicture;
    return matrices.flatPlane.PointAt(point, area.GetClickPosition());
}

}

// To the 2D view with the point on its slice, then to the 3D view with the event as it came.
template <class Argument>
void DataSynk::Route(MouseEventArgs& event, Handler2D<Argument> in2D, const Argument& argument, Handler3D in3D)
{
    const auto area = GetBodyArea();
    if (!area)
        return;
    const CurrentDrawSettings settings = area->GetSettings();
    if (settings.Show2DView) {
        const auto view = FindFrameBufferObject("BodyArea2D").lock();
        if (!view)
            return;
        MouseEventArgs onSlice = event;
        const glm::dvec3 point = PointOnSlice(*area, settings, event);
        onSlice.x = point.x;
        onSlice.y = point.y;
        onSlice.z = point.z;
        (*area.*in2D)(view, onSlice, argument, true);
        event.handled |= onSlice.handled;
    }
    if (settings.Show3DView)
        (*area.*in3D)(event, true);
}

void DataSynk::RouteTo(MouseEventArgs& event, Handler2D<glm::dvec4> in2D, Handler3D in3D)
{
    // Exactly (0, 0, 1, 0) makes the wheel jump from slice to slice.
    Route(event, in2D, glm::dvec4(SlicePlane(GetBodyArea()).Depth(), 0), in3D);
}

// To a control above the scene. The structure of an open menu stays marked.
void DataSynk::OnMouseLeave()
{
    if (!OpenPopup.Get())
        ElementManager::ClearSelection(true);
}

void DataSynk::OnMouseEvent(MouseEventArgs& event)
{
    LastMouseEvent.Set(event);
    if (!IsSceneCovered())   // what covers it leaves a margin
        Control::OnMouseEvent(event);
}

void DataSynk::OnMouseMove(MouseEventArgs& event)
{
    SetCursorShape(ArrowCursor);
    RouteTo(event, &BodyArea::OnMouseMove2D, &BodyArea::OnMouseMove3D);
}

void DataSynk::OnLeftClick(MouseEventArgs& event)
{
    RouteTo(event, &BodyArea::OnLeftClick2D, &BodyArea::OnLeftClick3D);
}
void DataSynk::OnRightClick(MouseEventArgs& event)
{
    RouteTo(event, &BodyArea::OnRightClick2D, &BodyArea::OnRightClick3D);
}
void DataSynk::OnMiddleClick(MouseEventArgs& event)
{
    RouteTo(event, &BodyArea::OnMiddleClick2D, &BodyArea::OnMiddleClick3D);
}
void DataSynk::OnRightDrag(MouseEventArgs& event)
{
    RouteTo(event, &BodyArea::OnRightDrag2D, &BodyArea::OnRightDrag3D);
}
void DataSynk::OnMiddleDrag(MouseEventArgs& event)
{
    RouteTo(event, &BodyArea::OnMiddleDrag2D, &BodyArea::OnMiddleDrag3D);
}
void DataSynk::OnMouseWheel(MouseEventArgs& event)
{
    RouteTo(event, &BodyArea::OnMouseWheel2D, &BodyArea::OnMouseWheel3D);
}

void DataSynk::OnLeftDrag(MouseEventArgs& event)
{
    Route(event, &BodyArea::OnLeftDrag2D, SlicePlane(GetBodyArea()).orientation, &BodyArea::OnLeftDrag3D);
}

}
