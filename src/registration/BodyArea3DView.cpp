#include "registration/BodyArea3DView.h"

#include "foundation/DateTime.h"
#include "gl/textures/FrameBufferObject.h"
#include "gui/WindowGeometry.h"
#include "registration/BodyArea2DView.h"
#include "template/DataSynk.h"
#include "template/views/ViewState.h"

#include <GL/glew.h>

#include <algorithm>

namespace osmara {

// Layers of the framebuffer: BodyArea writes the finished picture into the last one.
constexpr int SceneLayers = 4, ScenePicture = 3;

BodyArea3DView::BodyArea3DView(String name, int top, int left, int width, int height, const String& framebufferName)
    : KeyView(name, top, left, width, height, framebufferName + " " + name)
{
}

// --- The picture

// The largest size with the window's proportions that fits into this control.
glm::dvec2 BodyArea3DView::GetPictureSize() const
{
    const glm::dvec2 window(std::max(TileWidth(), 1), std::max(TileHeight(), 1));
    return glm::round(window * std::min(width / window.x, height / window.y));
}

glm::dvec2 BodyArea3DView::GetPictureCorner() const
{
    return glm::floor((glm::dvec2(int(width), int(height)) - GetPictureSize()) / 2.0);
}

bool RenderPause::IsPausing(int64_t now, int64_t lastEvent)
{
    constexpr int64_t idleAfter = 250;   // milliseconds without an event in the 2D views
    constexpr int pausePerRenderTime = 4;
    const bool isUserIdle = lastEvent == knownEvent && now - lastEvent > idleAfter;
    knownEvent = lastEvent;
    if (isUserIdle)
        start.reset();
    else if (!start)
        start = now;
    return start && now - *start < pausePerRenderTime * renderTime;
}

void RenderPause::OnRendered(int64_t renderStart, int64_t renderEnd)
{
    renderTime = renderEnd - renderStart;
    start = renderEnd;
}

// Called in each frame. Renders the scene into the framebuffer if it has changed; Draw then shows it.
void BodyArea3DView::OnUpdate()
{
    const auto area = FindAreaToRender();
    const auto camera = CameraMap.Find("MainView");
    const auto picture = area && camera ? GetFramebuffer(SceneLayers, GetPictureSize()) : nullptr;
    if (!picture)   // the view isn't visible, or there is nothing to show
        return;
    if (pause.IsPausing(Milliseconds(), BodyArea2DView::LastEventTime))
        return;

    const ViewState::Choices choices{
        .camera = camera.get(), .singleVolume = GetTexture(), .showStructures = showStructures};
    const ViewState state(*area, picture, choices);
    if (IsUpToDate(area, state))
        return;
    constexpr bool useRayCasting = true;
    glFinish();   // finishes earlier commands, so that only these are timed
    const int64_t start = Milliseconds();
    area->Draw3DView(picture, camera, choices.transform, choices.singleVolume, choices.showStructures, useRayCasting);
    glFinish();
    pause.OnRendered(start, Milliseconds());
    RememberRendered(area, state);
}

void BodyArea3DView::DrawPicture(const FrameBufferObject& picture) const
{
    const glm::dvec2 corner = GetPictureCorner(), size = GetPictureSize();
    picture.DrawColorTexture(ScenePicture, corner.x, corner.y, size.x, size.y);
}

// --- The mouse

// Positions in the empty bands beside the picture are mapped to positions outside the window, where nothing is picked.
MouseEventArgs BodyArea3DView::ToWindowEvent(MouseEventArgs event) const
{
    const glm::dvec2 corner = GetPictureCorner(), size = glm::max(GetPictureSize(), 1.0);
    event.x = (event.x - left - corner.x) / size.x * GuiWidth();
    event.y = (event.y - top - corner.y) / size.y * GuiHeight();
    const bool isBesidePicture = event.x < 0 || event.x > GuiWidth() || event.y > GuiHeight();
    if (isBesidePicture)
        event.y = -1;   // above the window
    return event;
}

// Passes the event to a mouse handler of the body area, as if this view filled the window.
void BodyArea3DView::Forward(MouseEventArgs& event, BodyArea::Handler3D handler)
{
    const auto area = GetOpenBodyArea();
    if (area && !event.handled)
        event.handled = area->HandleMouse3D(handler, ToWindowEvent(event), AcceptsTools());
}

void BodyArea3DView::OnMouseMove(MouseEventArgs& event)
{
    Forward(event, &BodyArea::OnMouseMove3D);
    if (!event.handled)
        OnMouseLeave();   // no structure is under the mouse, so none may stay highlighted
}

void BodyArea3DView::OnLeftClick(MouseEventArgs& event)
{
    Forward(event, &BodyArea::OnLeftClick3D);
}
void BodyArea3DView::OnRightClick(MouseEventArgs& event)
{
    Forward(event, &BodyArea::OnRightClick3D);
}
void BodyArea3DView::OnLeftDrag(MouseEventArgs& event)
{
    Forward(event, &BodyArea::OnLeftDrag3D);
}
void BodyArea3DView::OnRightDrag(MouseEventArgs& event)
{
    Forward(event, &BodyArea::OnRightDrag3D);
}
void BodyArea3DView::OnMouseWheel(MouseEventArgs& event)
{
    Forward(event, &BodyArea::OnMouseWheel3D);
}

}
