#include "registration/KeyAlignView.h"

#include "template/DataSynk.h"
#include "volume/VolumeTexture.h"

namespace osmara {
namespace {

// What a drag in the view changes. In the mode Ordinary, the mouse works as in other slice views.
enum class MouseMode { Ordinary, AlignScans, AlignTemplate, MoveViews, RotateViews };

// The user can only switch on one of these settings at a time: see KeyAlignForm::OnModeChecked.
MouseMode CurrentMouseMode()
{
    const auto area = GetOpenBodyArea();
    if (!area)
        return MouseMode::Ordinary;
    const CurrentDrawSettings settings = area->GetSettings();
    if (settings.AlignImages)
        return MouseMode::AlignScans;
    if (settings.AlignAnatomy)
        return MouseMode::AlignTemplate;
    if (settings.PanViews)
        return MouseMode::MoveViews;
    return settings.RotateViews ? MouseMode::RotateViews : MouseMode::Ordinary;
}

// Scans and template are both placed in the scene.
DragMapping MapDragsToScene(const ViewPlane& plane)
{
    const auto area = GetOpenBodyArea();
    return DragMapping::ForScene(plane, area ? area->placement.Get() : TemplatePlacement());
}

// --- The scans

// Changes the placement that all scans share, and saves the alignment.
void ChangeScans(Gesture gesture, const std::function<void(VolumePlacement&)>& change)
{
    const auto scene = DataSynkInstance.Get();
    const auto scans = scene && scene->GetBodyArea() ? scene->GetVolumeTexture() : nullptr;
    if (scans)
        scene->ChangeAlignment([&] { scans->placement.Change(change); }, gesture);
}

void MoveScans(const ViewPlane& plane, const glm::dvec2& drag)
{
    const glm::dvec4 translation = MapDragsToScene(plane).ToTranslation(drag / PixelsPerMm);
    ChangeScans(Gesture::Drag, [&](VolumePlacement& scans) { scans.translation += translation; });
}

void MoveScansBack(const ViewPlane& plane)
{
    const DragMapping mapping = MapDragsToScene(plane);
    ChangeScans(Gesture::Click,
                [&](VolumePlacement& scans) { scans.translation = mapping.RemoveDragsInView(scans.translation); });
}

void RotateScans(const ViewPlane& plane, double degrees)
{
    const glm::dmat4 rotation = MapDragsToScene(plane).ToRotation(degrees);
    ChangeScans(Gesture::Drag, [&](VolumePlacement& scans) { scans.rotation = rotation * scans.rotation; });
}

void ResetRotationOfScans()
{
    ChangeScans(Gesture::Click, [](VolumePlacement& scans) { scans.rotation = glm::dmat4(1); });
}

// --- The template

void MoveTemplate(const ViewPlane& plane, const glm::dvec2& drag)
{
    const glm::dvec4 translation = MapDragsToScene(plane).ToTranslation(drag / PixelsPerMm);
    ChangePlacement(Gesture::Drag, [&](TemplatePlacement& placement) { placement.templateTranslate += translation; });
}

void MoveTemplateBack(const ViewPlane& plane)
{
    const DragMapping mapping = MapDragsToScene(plane);
    ChangePlacement(Gesture::Click, [&](TemplatePlacement& placement) {
        placement.templateTranslate = mapping.RemoveDragsInView(placement.templateTranslate);
    });
}

void RotateTemplate(const ViewPlane& plane, double degrees)
{
    const glm::dmat4 rotation = MapDragsToScene(plane).ToRotation(degrees);
    ChangePlacement(Gesture::Drag, [&](TemplatePlacement& placement) {
        placement.templateRotate = rotation * placement.templateRotate;
    });
}

// Also removes the shear that the template gets when it is rotated after being stretched.
void ResetRotationOfTemplate()
{
    ChangePlacement(Gesture::Click, [](TemplatePlacement& placement) {
        placement.templateRotate = placement.templateShear = glm::dmat4(1);
    });
}

// --- The views

void MoveViews(const ViewPlane& plane, const glm::dvec2& drag)
{
    const glm::dvec4 translation = DragMapping(plane).ToTranslation(drag / PixelsPerMm);
    ChangePlacement(Gesture::Drag, [&](TemplatePlacement& placement) { placement.viewTranslate += translation; });
}

// The angle is proportional to the horizontal plus the vertical part of the drag.
void RotateViews(const ViewPlane& plane, const glm::dvec2& drag)
{
    const glm::dvec2 dragInPlane = plane.InPlane(drag);   // y may be flipped
    const double degrees = (dragInPlane.x + dragInPlane.y) / PixelsPerDegree;
    const glm::dmat4 rotation = DragMapping(plane).ToRotation(degrees);
    ChangePlacement(Gesture::Drag,
                    [&](TemplatePlacement& placement) { placement.viewRotate = rotation * placement.viewRotate; });
}

void ResetRotationOfViews()
{
    ChangePlacement(Gesture::Click, [](TemplatePlacement& placement) { placement.viewRotate = glm::dmat4(1); });
}

}

// --- Mouse actions on the picture

bool KeyAlignView::NeedsPreciseClicks() const
{
    return ShowsHandles();
}

void KeyAlignView::OnLeftDrag(MouseEventArgs& event)
{
    const glm::dvec2 drag = DragOf(event);
    switch (CurrentMouseMode()) {
    case MouseMode::AlignScans:
        MoveScans(plane, drag);
        break;
    case MouseMode::AlignTemplate:
        MoveTemplate(plane, drag);
        break;
    case MouseMode::MoveViews:
        MoveViews(plane, drag);
        break;
    case MouseMode::RotateViews:
        RotateViews(plane, drag);
        break;
    case MouseMode::Ordinary:
        ViewWithHandles::OnLeftDrag(event);
        SaveAlignment();   // the functions above save it themselves
        return;
    }
    event.handled = true;
}

// Undoes what left drags have done in the current mode.
void KeyAlignView::OnRightClick(MouseEventArgs& event)
{
    switch (CurrentMouseMode()) {
    case MouseMode::AlignScans:
        MoveScansBack(plane);
        break;
    case MouseMode::AlignTemplate:
        MoveTemplateBack(plane);
        break;
    case MouseMode::MoveViews:
        MoveViewsBack(plane);
        break;
    case MouseMode::RotateViews:
        ResetRotationOfViews();
        break;
    case MouseMode::Ordinary:
        ViewWithHandles::OnRightClick(event);
        SaveAlignment();   // the functions above save it themselves
        return;
    }
    event.handled = true;
}

// --- Mouse actions on the handles. These are only visible while the user aligns the scans or the template.

bool KeyAlignView::ShowsHandles() const
{
    const MouseMode mode = CurrentMouseMode();
    return mode == MouseMode::AlignScans || mode == MouseMode::AlignTemplate;
}

// A drag to the right or downwards rotates clockwise.
void KeyAlignView::OnRotateDrag(const glm::dvec2& drag)
{
    const double degrees = (drag.x + drag.y) / PixelsPerDegree;
    const MouseMode mode = CurrentMouseMode();
    if (mode == MouseMode::AlignScans)
        RotateScans(plane, degrees);
    else if (mode == MouseMode::AlignTemplate)
        RotateTemplate(plane, degrees);
}

void KeyAlignView::ResetRotation()
{
    const MouseMode mode = CurrentMouseMode();
    if (mode == MouseMode::AlignScans)
        ResetRotationOfScans();
    else if (mode == MouseMode::AlignTemplate)
        ResetRotationOfTemplate();
}

// Stretches the template. Scans are never stretched, so the handle moves them along its axis instead.
void KeyAlignView::OnResizeDrag(Handle edge, const glm::dvec2& drag)
{
    const auto stretch = [&](TemplatePlacement& placement) { StretchTemplate(placement, plane, edge, drag); };
    const MouseMode mode = CurrentMouseMode();
    if (mode == MouseMode::AlignScans)
        MoveScans(plane, KeepAlongHandle(edge, drag));
    else if (mode == MouseMode::AlignTemplate)
        ChangePlacement(Gesture::Drag, stretch);
}

void KeyAlignView::OnResizeRightClick(Handle edge)
{
    ChangePlacement(Gesture::Click, [&](TemplatePlacement& placement) { UnstretchTemplate(placement, plane, edge); });
}

}
