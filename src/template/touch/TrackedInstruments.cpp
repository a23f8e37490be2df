#include "template/touch/TrackedInstruments.h"

#include "gl/mesh/MeshShapes.h"
#include "structures/ElementManager.h"
#include "template/DataSynk.h"

#include <glm/gtc/quaternion.hpp>

#include <algorithm>
#include <cmath>

namespace osmara {

// --- Gestures

// The headset's view, here called the second view, follows the device's movement. `posesFromTemplate` maps template
// space to the space of the device's poses. Does nothing if that matrix has no inverse.
void DragSecondView(TemplatePlacement& placement, const TipMovement& device, const glm::dmat4& posesFromTemplate)
{
    // The transposed inverse contains the matrix's rotation, but the inverse of its scale. So the view follows the
    // device more slowly on a template that the user has enlarged.
    const glm::mat3 toPoses = glm::transpose(glm::inverse(glm::mat3(posesFromTemplate)));
    const glm::vec3 movement = toPoses * glm::vec3(device.tip - device.previousTip);
    const bool isFinite = std::isfinite(glm::length(movement));
    if (isFinite)
        placement.secondViewTranslate += glm::dvec4(movement, 0);
}

// The headset's view, here called the second view, grows like the line between the two devices, and turns with it, but
// almost twice as far.
void TurnAndScaleSecondView(TemplatePlacement& placement, const TipMovement& first, const TipMovement& second)
{
    const glm::dvec3 line = first.tip - second.tip, previousLine = first.previousTip - second.previousTip;
    const double shortestMm = std::min(glm::length(line), glm::length(previousLine));
    constexpr double roundingErrorMm = 1e-6;
    if (line == previousLine || shortestMm < roundingErrorMm)
        return;
    // For vectors of length 1, this quaternion would be the rotation from one to the other. For vectors of many
    // millimetres, the 1 hardly counts, and the angle is almost doubled. That is intended.
    const glm::dquat rotation =
        glm::normalize(glm::dquat(glm::dot(line, previousLine) + 1, glm::cross(line, previousLine)));
    placement.secondViewRotate *= glm::mat4_cast(glm::conjugate(rotation));
    placement.secondViewScale *= glm::length(line) / glm::length(previousLine);
}

// --- In the body area

// Converts a point of a tracked device to template space. `pose` places it before the eye of the camera "MainView",
// still in the device's own unit of length, which `scale` then converts. `secondViewMatrix` is the transform by which
// the headset's view differs from the desktop's.
glm::dvec4 BodyArea::TrackedPointToTemplate(const glm::dmat4& secondViewMatrix, const glm::dmat4& pose,
                                            const glm::dvec4& scale, const glm::dvec4& pointOfDevice) const
{
    const glm::dvec4 pointInDeviceUnits = pose * pointOfDevice;
    const glm::dvec4 pointInEyeSpace = pointInDeviceUnits * scale;   // axis by axis
    const glm::dmat4 viewFromEye = glm::inverse(CameraMap.FindOrMake("MainView")->View().ModelView);
    return InverseTransformPoint(viewFromEye * pointInEyeSpace, secondViewMatrix);
}

namespace {

// The ray with which a device points, and how its tip has moved. In template space.
struct DeviceRay {
    TipMovement movement;
    glm::dvec3 end;

    bool IsFinite() const   // false if the device's position is unknown
    {
        return std::isfinite(glm::length(movement.tip) + glm::length(movement.previousTip) + glm::length(end));
    }
};

}

// The device points along the negative z axis of its own space. Its tip is at the origin.
static DeviceRay FindRay(const BodyArea& area, const TrackedDeviceState& device, const glm::dmat4& secondViewMatrix)
{
    constexpr double rayLength = 10;   // in the device's own unit, before it is multiplied by `scale`
    const glm::dvec4 scale(glm::dvec3(device.scale), 1), tip(0, 0, 0, 1), rayEnd(0, 0, -rayLength, 1);
    const auto toTemplate = [&](const glm::dmat4& pose, const glm::dvec4& pointOfDevice) {
        return glm::dvec3(area.TrackedPointToTemplate(secondViewMatrix, pose, scale, pointOfDevice));
    };
    return {.movement = {.tip = toTemplate(device.pose, tip), .previousTip = toTemplate(device.previousPose, tip)},
            .end = toTemplate(device.pose, rayEnd)};
}

// Selects the structure that the ray hits, and moves the hover position there. Returns where the visible ray ends: at
// the structure, or at `rayEnd` if it hits none. All points are in template space.
static glm::dvec3 SelectHitStructure(BodyArea& area, const glm::dvec3& tip, const glm::dvec3& rayEnd)
{
    const BodyArea::Picked hit = area.PickPoint(tip, rayEnd);
    if (!hit.element)
        return rayEnd;
    area.SetHoverPosition(hit.point);
    constexpr bool asSelectedText = true, notifyWhenCleared = true, notifyWhenSelected = false;
    ElementManager::ClearSelection(notifyWhenCleared);
    ElementManager::Select(hit.element, asSelectedText, notifyWhenSelected);
    return area.InverseTransformPoint(hit.point);
}

// Updates the marker of a device: a ray while the device points, and otherwise no mesh. It is green while any button is
// pressed.
static void UpdateMarker(Element& marker, const TrackedDeviceState& device, const glm::dvec3& tip,
                         const glm::dvec3& rayEnd)
{
    const bool isWhole = marker.showLeft && marker.showRight;
    if (!isWhole) {   // SetVisible would otherwise notify its listeners each time
        constexpr bool onBothHalves = true;
        marker.SetVisible(onBothHalves);
    }
    marker.ClearObject();
    constexpr double rayRadiusMm = 0.25;
    if (device.IsPressed(TrackedDeviceState::PointButton))
        marker.AppendObject(MakeCylinderObject(tip, rayEnd, rayRadiusMm));
    const bool isAnyButtonPressed = device.buttons != 0;
    marker.SetColor(isAnyButtonPressed ? Color::Green : Color::LightBlue);
}

// While the device points, selects the structure that its ray hits. When the device has moved, its marker follows.
static void PointWithDevice(BodyArea& area, const TrackedDeviceState& device, const DeviceRay& ray,
                            const String& markerName)
{
    const glm::dvec3 tip = ray.movement.tip;
    const bool isPointing = device.IsPressed(TrackedDeviceState::PointButton);
    const glm::dvec3 visibleEnd = isPointing ? SelectHitStructure(area, tip, ray.end) : ray.end;
    const bool hasMoved = tip != ray.movement.previousTip;
    if (!hasMoved)
        return;
    constexpr bool createIfMissing = true;
    const auto marker = area.bodyAreaTools->FindByName(markerName, createIfMissing);
    UpdateMarker(*marker, device, tip, visibleEnd);
}

// One device drags the headset's view, and two turn and scale it; more than two do nothing.
static void MoveSecondView(TemplatePlacement& placement, const std::vector<TipMovement>& grabbingDevices,
                           const glm::dmat4& posesFromTemplate)
{
    if (grabbingDevices.size() == 1)
        DragSecondView(placement, grabbingDevices[0], posesFromTemplate);
    else if (grabbingDevices.size() == 2)
        TurnAndScaleSecondView(placement, grabbingDevices[0], grabbingDevices[1]);
}

// Devices whose "point" button is pressed select structures, and those whose "grab" button is pressed move the
// headset's view. May run on any thread.
void BodyArea::UpdateTrackedObjects(const std::vector<TrackedDeviceState>& devices, const glm::dmat4& poseSpace)
{
    const TemplateMatrices matrices = GetDrawnMatrices();
    std::vector<TipMovement> grabbingDevices;
    bool isGrabbingDeviceLost = false;
    for (size_t i = 0; i < devices.size(); ++i) {
        const TrackedDeviceState& device = devices[i];
        const DeviceRay ray = FindRay(*this, device, matrices.secondViewMatrix);
        const bool isTracked = !device.hidden && ray.IsFinite();
        const bool isGrabbing = device.IsPressed(TrackedDeviceState::GrabButton);
        if (isTracked)
            PointWithDevice(*this, device, ray, "Tracked Object " + String(i + 1));
        if (isTracked && isGrabbing)
            grabbingDevices.push_back(ray.movement);
        if (!isTracked && isGrabbing)
            isGrabbingDeviceLost = true;
    }
    if (isGrabbingDeviceLost)   // it takes part in the gesture, which can't be computed without its position
        return;
    placement.Change([&](TemplatePlacement& current) {
        MoveSecondView(current, grabbingDevices, poseSpace * matrices.ViewFromTemplate());
    });
}

void DataSynk::UpdateTrackedObjects(const std::vector<TrackedDeviceState>& devices, glm::dmat4 poseSpace)
{
    if (const auto area = GetBodyArea())
        area->UpdateTrackedObjects(devices, poseSpace);
}

}
