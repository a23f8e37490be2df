#include "vr/kit/Menu3D.h"

#include "vr/kit/PrimaryControl3D.h"
#include "vr/kit/Programs3D.h"

namespace osmara {

Menu3D::Menu3D(Control3D* parent, const glm::mat4& transform) : Control3D(parent, transform, NoDevice) {}

// Adds handlers that keep the crosshair where the hovered panel is pointed at: by a controller, or else by the gaze.
void Menu3D::Connect()
{
    Control3D::Connect();
    const auto onGaze = [this](int, const DevicePose& pose) { return IsHovered() && MoveCrosshair(pose); };
    const auto onController = [this](int device, const DevicePose& pose, const ControllerState&) {
        if (IsHovered() && !IsOnlyOtherHandUsed(device))
            MoveCrosshair(pose);
        return false;   // doesn't consume the input: the other controller is then handled, too
    };
    Listen(&Interaction3D::GazeHandlers, PanelPriority, onGaze);
    Listen(&Interaction3D::ControllerHandlers, PanelPriority, onController);
}

void Menu3D::SetSize(const glm::vec2& size)
{
    width = size.x;
    height = size.y;
}

// --- The pointer

std::optional<glm::vec3> Menu3D::RayIntersect(const glm::mat4& world, const Ray& ray) const
{
    return Intersect(ray, GetCorners(world));
}

// Returns nullopt if the ray is parallel to the plane. A point behind the ray's origin counts, too.
std::optional<glm::vec3> Menu3D::PlaneTest(const glm::mat4& matrix, const Ray& ray)
{
    const glm::vec3 normal = matrix[2], pointOnPlane = matrix[3];
    const float approachPerMetre = glm::dot(ray.direction, normal);
    if (approachPerMetre == 0)
        return {};
    return ray.At(glm::dot(pointOnPlane - ray.origin, normal) / approachPerMetre);
}

// Returns where the ray hits the children and the panel itself.
Control3D::Hits Menu3D::HitTest(int device, const glm::mat4& parentMatrix, const Ray& ray)
{
    Hits hits = Control3D::HitTest(device, parentMatrix, ray);
    if (const auto point = RayIntersect(parentMatrix * GetLocalMatrix(), ray))
        hits.push_back({glm::distance(ray.origin, *point), shared_from_this()});
    return hits;
}

// Returns the point in the panel's own coordinates, in metres from its middle; nullopt if the device points past it.
std::optional<glm::vec2> Menu3D::MoveCrosshair(const DevicePose& pose) const
{
    const glm::mat4 world = GetWorldMatrix();
    const auto point = RayIntersect(world, Ray(pose));
    if (!point)
        return {};
    PrimaryControl3D::Instance()->crosshair.Set(*point);
    return glm::inverse(world) * glm::vec4(*point, 1);
}

// The first device whose trigger is pressed grabs the panel until it releases the trigger. In the meantime, other
// devices can't. Returns whether this device has just grabbed it. Call this in every input pass for each controller.
bool Menu3D::UpdateGrab(int device, const ControllerState& state)
{
    const bool isHolderLost = grabDevice != NoDevice && !GetStateWithPose(grabDevice);
    if (isHolderLost)   // such as a device that was switched off, and so never releases its trigger
        grabDevice = NoDevice;

    if (!state.IsPressed(TriggerButton)) {
        if (grabDevice == device)
            grabDevice = NoDevice;
        return false;
    }
    const bool isFree = grabDevice == NoDevice;
    if (isFree)
        grabDevice = device;
    return isFree;
}

// --- Drawing

glm::vec4 Menu3D::GetBorderColour() const
{
    return {glm::vec3(IsHovered() ? 0.9f : 0.7f), 1};
}

// While the panel is hovered, its colour gets brighter and darker once a second. Hue and saturation stay.
glm::vec4 Menu3D::GetPulsingColour() const
{
    const glm::vec4 plain = colour.Get();
    if (!IsHovered())
        return plain;
    const float secondFraction = float(PrimaryControl3D::Instance()->GetHoverTime() % 1000) / 1000;
    const float brightness = std::max({plain.r, plain.g, plain.b});
    const float raisedBrightness = brightness + 0.2f * std::sin(glm::pi<float>() * secondFraction);
    if (brightness <= 0)   // black becomes grey
        return {glm::vec3(raisedBrightness), plain.a};
    return {glm::vec3(plain) * raisedBrightness / brightness, plain.a};
}

// The panel is shaded as if the light came from the top right.
void Menu3D::DrawBackground(const glm::mat4& world)
{
    const glm::vec4 fill = GetColour(), border = GetBorderColour();
    const bool isInvisible = fill.a == 0 && border.a == 0;
    if (isInvisible)
        return;
    const auto shaded = [&](float brightness) { return glm::vec4(glm::vec3(fill) * brightness, fill.a); };
    const glm::vec4 bottomLeft = shaded(0.4f), bottomRight = shaded(0.6f), topLeft = shaded(0.8f);
    DrawPanel(GetCorners(world), {bottomLeft, bottomRight, fill, topLeft}, GetSize(), border);
}

}
