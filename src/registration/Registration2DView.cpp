#include "registration/Registration2DView.h"

#include "template/DataSynk.h"
#include "volume/VolumeTexture.h"

namespace osmara {

constexpr double DegreesPerPixel = 0.5;

// The middle of the scan in the volume set, as it would be without the scan's placement.
static glm::dvec3 FindUnplacedMiddle(const BasicVolumeTexture& scan)
{
    const glm::dmat4 withoutPlacement = scan.GetLocalMatrix(), setFromScan = scan.GetInverseModelMatrix();
    return glm::dvec3(withoutPlacement * setFromScan * scan.GetHalfExtent());
}

// The middle of the scan in the volume set, as it would be if the user had never registered the scan.
static glm::dvec3 FindUnregisteredMiddle(const BasicVolumeTexture& scan, const glm::dmat4& setFromPatient)
{
    const glm::dmat4 patientFromScan = glm::inverse(scan.VolumeFromPatient());
    return glm::dvec3(setFromPatient * patientFromScan * scan.GetHalfExtent());
}

// Changes the placement of the scan as the mouse requires. "Unregistered" is where the scan would be if the user had
// never registered it: there, right clicks move it back. All translations are those of the scan's middle, in
// millimetres.
class Registration2DView::ScanMover {
public:
    ScanMover(const BasicVolumeTexture& scan, const glm::dmat4& unregisteredSetFromPatient, const DragMapping& mapping)
        : mapping(mapping), rotationCentre(scan.GetHalfExtent()), unplacedMiddle(FindUnplacedMiddle(scan)),
          unregisteredTranslation(FindUnregisteredMiddle(scan, unregisteredSetFromPatient) - unplacedMiddle),
          unregisteredRotation(glm::dmat3(unregisteredSetFromPatient))
    {
    }

    void Move(VolumePlacement& placement, const glm::dvec2& dragMm) const
    {
        SetOffset(placement, GetOffset(placement) + mapping.ToTranslation(dragMm));
    }
    void MoveBack(VolumePlacement& placement) const   // but not perpendicularly to the screen
    {
        SetOffset(placement, mapping.RemoveDragsInView(GetOffset(placement)));
    }
    void MoveBackAlongHandle(VolumePlacement& placement, Handle edge) const
    {
        SetOffset(placement, mapping.RemoveAlongHandle(edge, GetOffset(placement)));
    }
    void Rotate(VolumePlacement& placement, double degrees) const
    {
        SetRotation(placement, mapping.ToRotation(degrees) * placement.rotation);
    }
    void ResetRotation(VolumePlacement& placement) const { SetRotation(placement, unregisteredRotation); }

private:
    // How far the placement moves the middle of the scan. It rotates and scales the scan about `rotationCentre`, and
    // then translates it.
    glm::dvec3 GetTranslationOfMiddle(const VolumePlacement& placement) const
    {
        const glm::dvec3 fromCentre = glm::dmat3(placement.rotation) * (unplacedMiddle - rotationCentre);
        const glm::dvec3 rotatedMiddle = rotationCentre + glm::dvec3(placement.scale) * fromCentre;
        return rotatedMiddle - unplacedMiddle + glm::dvec3(placement.translation);
    }
    // How far the middle of the scan is from where it would be if the user had never registered the scan.
    glm::dvec4 GetOffset(const VolumePlacement& placement) const
    {
        return {GetTranslationOfMiddle(placement) - unregisteredTranslation, 0};
    }
    void SetOffset(VolumePlacement& placement, const glm::dvec4& offset) const
    {
        placement.translation += glm::dvec4(glm::dvec3(offset - GetOffset(placement)), 0);
    }
    void SetRotation(VolumePlacement& placement, const glm::dmat4& rotation) const
    {
        const glm::dvec4 offset = GetOffset(placement);
        placement.rotation = rotation;
        SetOffset(placement, offset);   // keeps the middle where it was
    }

    const DragMapping mapping;
    const glm::dvec3 rotationCentre;   // of the placement: see BasicVolumeTexture::GetLocalMatrix
    const glm::dvec3 unplacedMiddle, unregisteredTranslation;
    const glm::dmat4 unregisteredRotation;
};

void Registration2DView::Connect()
{
    ViewWithHandles::Connect();
    showStructures = false;
}

double Registration2DView::MmPerPixel() const
{
    const auto area = GetOpenBodyArea();
    return area && zoomFactor < 1 ? 1 / (area->GetFitScale(width, height) * zoomFactor) : 1;
}

// --- The scan

// Converts drags to the space of the volume set, in which the scan is placed. Only the rotations matter for this.
DragMapping Registration2DView::MapDragsToSet(const VolumeTexture& set, const BodyArea& area) const
{
    const glm::dmat4 sceneFromView = glm::inverse(area.placement.Get().viewRotate);
    return DragMapping(plane, set.GetCurrentModelMatrix() * sceneFromView);
}

// Lets `change` move the scan that the user registers, with the functions of a ScanMover, and saves the result. Does
// nothing while the scan is hidden, because the user would not see it move.
void Registration2DView::ChangeScan(const ScanChange& change)
{
    const auto scene = DataSynkInstance.Get();
    const auto area = GetOpenBodyArea();
    const auto scan = GetTexture();
    const auto set = scan ? scan->GetParent() : nullptr;
    if (!scene || !area || !set || scan->hidden)
        return;
    scene->MoveVolume(scan, [&](VolumePlacement& placement) {
        const ScanMover mover(*scan, scene->FindUnregisteredPlacement(*scan), MapDragsToSet(*set, *area));
        change(mover, placement);
    });
}

void Registration2DView::MoveScan(const glm::dvec2& drag)
{
    ChangeScan([&](const ScanMover& mover, VolumePlacement& placement) { mover.Move(placement, drag * MmPerPixel()); });
}

// --- The views

void Registration2DView::MoveViews(const glm::dvec2& drag)
{
    ChangePlacement(Gesture::Drag, [&](TemplatePlacement& placement) {
        const glm::dvec3 translation(DragMapping(plane).ToTranslation(drag * MmPerPixel()));
        placement.viewTranslate = {glm::dvec3(placement.viewTranslate) + translation, placement.viewTranslate.w};
    });
}

// --- Mouse actions

// While the button "Translate" is on, the mouse moves the views instead of the scan.
static bool IsTranslateOn()
{
    const auto area = GetOpenBodyArea();
    return area && area->GetSettings().PanViews;
}

void Registration2DView::OnLeftDrag(MouseEventArgs& event)
{
    if (IsTranslateOn())
        MoveViews(DragOf(event));
    else
        MoveScan(DragOf(event));
    event.handled = true;
}

// Undoes what left drags in this view have done.
void Registration2DView::OnRightClick(MouseEventArgs& event)
{
    const auto moveScanBack = [](const ScanMover& mover, VolumePlacement& placement) { mover.MoveBack(placement); };
    if (IsTranslateOn())
        MoveViewsBack(plane);
    else
        ChangeScan(moveScanBack);
    event.handled = true;
}

// Scans are never stretched, so a handle at an edge moves them along its axis instead.
void Registration2DView::OnResizeDrag(Handle edge, const glm::dvec2& drag)
{
    MoveScan(KeepAlongHandle(edge, drag));
}

void Registration2DView::OnResizeRightClick(Handle edge)
{
    ChangeScan([&](const ScanMover& mover, VolumePlacement& placement) { mover.MoveBackAlongHandle(placement, edge); });
}

// A drag to the right or downwards rotates the scan clockwise.
void Registration2DView::OnRotateDrag(const glm::dvec2& drag)
{
    const double degrees = (drag.x + drag.y) * DegreesPerPixel;
    ChangeScan([&](const ScanMover& mover, VolumePlacement& placement) { mover.Rotate(placement, degrees); });
}

void Registration2DView::OnRotateRightClick()
{
    ChangeScan([](const ScanMover& mover, VolumePlacement& placement) { mover.ResetRotation(placement); });
}

}
