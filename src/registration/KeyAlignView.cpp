#include "registration/KeyAlignView.h"

#include "template/DataSynk.h"
#include "volume/VolumeTexture.h"

namespace osmara {
namespace {

// What a drag moves or rotates. Without a mode, the mouse works as in other slice views.
enum class Mode { None, Images, Anatomy, Pan, Rotate };

// The user can only switch on one mode at a time: see KeyAlignForm::OnModeChecked. If the settings contain several, the
// first one here counts.
Mode CurrentMode()
{
    const auto area = GetOpenBodyArea();
    if (!area)
        return Mode::None;
    const CurrentDrawSettings settings = area->GetSettings();
    if (settings.AlignImages)
        return Mode::Images;
    if (settings.AlignAnatomy)
        return Mode::Anatomy;
    if (settings.PanViews)
        return Mode::Pan;
    return settings.RotateViews ? Mode::Rotate : Mode::None;
}

// Whether the user aligns the template (the "anatomy") with the scans, and doesn't only move the views.
bool IsAligning(Mode mode)
{
    return mode == Mode::Images || mode == Mode::Anatomy;
}

// Calls `change` with the placement of template and views, and saves the result.
template <class Change>
void ChangePlacement(Gesture gesture, Change change)
{
    const auto scene = DataSynkInstance.Get();
    const auto area = scene ? scene->GetBodyArea() : nullptr;
    constexpr auto movedVolume = nullptr;   // no volume moves by itself
    if (area)
        scene->ChangeAlignment([&] { area->placement.Change(change); }, movedVolume, gesture);
}

// Calls `change` with the translation and rotation of what the mode moves: the scans, the template or the views. It
// also gets the mapping from mouse drags to the space of these two. Saves the result.
template <class Change>
void ChangeMovedObject(Gesture gesture, Mode mode, const ViewPlane& plane, Change change)
{
    const auto scene = DataSynkInstance.Get();
    const auto area = scene ? scene->GetBodyArea() : nullptr;
    if (!area)
        return;
    const DragMapping toScene = DragMapping::ForScene(plane, area->placement.Get());
    const DragMapping toView(plane);
    const auto changeScans = [&](VolumePlacement& scans) { change(toScene, scans.translation, scans.rotation); };
    const auto changeTemplateOrViews = [&](TemplatePlacement& placement) {
        if (mode == Mode::Anatomy)
            change(toScene, placement.templateTranslate, placement.templateRotate);
        else
            change(toView, placement.viewTranslate, placement.viewRotate);
    };

    if (mode != Mode::Images) {
        ChangePlacement(gesture, changeTemplateOrViews);
    } else if (const auto scans = scene->GetVolumeTexture()) {
        constexpr auto movedVolume = nullptr;   // all scans move together
        scene->ChangeAlignment([&] { scans->placement.Change(changeScans); }, movedVolume, gesture);
    }
}

// Moves the scans, the template or the views, and saves the result. Zooming doesn't change how far a drag moves them,
// so that the user can zoom in to work more precisely.
void MoveByDrag(Mode mode, const ViewPlane& plane, const glm::dvec2& dragInPixels)
{
    const auto move = [&](const DragMapping& mapping, glm::dvec4& translation, glm::dmat4&) {
        translation += mapping.ToTranslation(dragInPixels / PixelsPerMm);
    };
    ChangeMovedObject(Gesture::Drag, mode, plane, move);
}

// Removes the rotation of the scans, the template or the views, and saves the result. The template also loses its
// shear, which it may have got when it was rotated after being stretched.
void RemoveRotation(Mode mode, const ViewPlane& plane)
{
    const auto straightenTemplate = [](TemplatePlacement& placement) {
        placement.templateRotate = placement.templateShear = glm::dmat4(1);
    };
    const auto straighten = [](const DragMapping&, glm::dvec4&, glm::dmat4& rotation) { rotation = glm::dmat4(1); };
    if (mode == Mode::Anatomy)
        ChangePlacement(Gesture::Click, straightenTemplate);
    else
        ChangeMovedObject(Gesture::Click, mode, plane, straighten);
}

}

// --- On the picture

bool KeyAlignView::NeedsPreciseClicks() const
{
    return IsAligning(CurrentMode());
}

// Moves or rotates what the mode determines, and saves it. Without a mode, the drag works as in other slice views. What
// it changes there isn't saved automatically, so SaveAlignment does that.
void KeyAlignView::OnLeftDrag(MouseEventArgs& event)
{
    const Mode mode = CurrentMode();
    if (mode == Mode::None) {
        ViewWithHandles::OnLeftDrag(event);
        SaveAlignment();
        return;
    }
    const glm::dvec2 drag = DragOf(event);
    if (mode == Mode::Rotate)
        ChangePlacement(Gesture::Drag, [&](TemplatePlacement& placement) { RotateViews(placement, plane, drag); });
    else
        MoveByDrag(mode, plane, drag);
    event.handled = true;
}

// A right click undoes what drags have done in this mode: the rotation, or the movement within the plane of this view.
// Without a mode, it works as in other slice views.
void KeyAlignView::OnRightClick(MouseEventArgs& event)
{
    const Mode mode = CurrentMode();
    if (mode == Mode::None) {
        ViewWithHandles::OnRightClick(event);
        SaveAlignment();
        return;
    }
    const auto moveBack = [](const DragMapping& mapping, glm::dvec4& translation, glm::dmat4&) {
        translation = mapping.KeepDepthOnly(translation);
    };
    if (mode == Mode::Rotate)
        RemoveRotation(mode, plane);
    else
        ChangeMovedObject(Gesture::Click, mode, plane, moveBack);
    event.handled = true;
}

// --- On the handles

bool KeyAlignView::ShowsHandles() const
{
    return IsAligning(CurrentMode());
}

// A drag to the right or downwards rotates the scans or the template clockwise.
void KeyAlignView::OnRotateDrag(const glm::dvec2& drag)
{
    const Mode mode = CurrentMode();
    const bool hasModeJustEnded = !IsAligning(mode);   // otherwise the handles would be hidden
    if (hasModeJustEnded) {
        SaveAlignment();   // as after every mouse action in this view
        return;
    }
    const double degrees = (drag.x + drag.y) / PixelsPerDegree;
    const auto rotate = [&](const DragMapping& mapping, glm::dvec4&, glm::dmat4& rotation) {
        rotation = mapping.ToRotation(degrees) * rotation;
    };
    ChangeMovedObject(Gesture::Drag, mode, plane, rotate);
}

// Called by a right click on the handle for rotation. The handles are only visible while the user aligns something, so
// there is nothing to undo if the mode has just ended.
void KeyAlignView::ResetRotation()
{
    if (const Mode mode = CurrentMode(); IsAligning(mode))
        RemoveRotation(mode, plane);
    else
        SaveAlignment();   // as after every mouse action in this view
}

// Called by a drag of a handle at an edge, which stretches the template. Scans are never scaled, so the handle moves
// them along its axis instead.
void KeyAlignView::OnResizeDrag(Handle edge, const glm::dvec2& drag)
{
    const Mode mode = CurrentMode();
    if (mode == Mode::Images)
        MoveByDrag(mode, plane, KeepAlongHandle(edge, drag));
    else if (mode == Mode::Anatomy)
        ChangePlacement(Gesture::Drag,
                        [&](TemplatePlacement& placement) { StretchTemplate(placement, plane, edge, drag); });
    else   // the mode has just ended: without it, the handles are hidden
        SaveAlignment();
}

void KeyAlignView::OnResizeRightClick(Handle edge)
{
    ChangePlacement(Gesture::Click, [&](TemplatePlacement& placement) { UnstretchTemplate(placement, plane, edge); });
}

}
