#include "vr/kit/Menu3D.h"

#include "vr/kit/PrimaryControl3D.h"
#include "vr/kit/Programs3D.h"

namespace osmara {

Menu3D::Menu3D(Control3D* parent, const glm::mat4& transform) : Control3D(parent, transform, NoDevice) {}

void Menu3D::Connect()
{
    Control3D::Connect();
    Listen(&Interaction3D::GazeHandlers, 175,
           [this](int, const DevicePose& pose) { return IsHovered() && MoveCrosshair(pose); });
    Listen(&Interaction3D::ControllerHandlers, 175, [this](int device, const DevicePose& pose, const ControllerState&) {
        if (IsHovered() && !IsIdleHand(device))
            MoveCrosshair(pose);
        return false;
    });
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

std::optional<glm::vec3> Menu3D::PlaneTest(const glm::mat4& matrix, const Ray& ray)
{
    const glm::vec3 normal = matrix[2], point = matrix[3];
    const float slope = glm::dot(ray.direction, normal);
    if (slope == 0)
        return {};
    return ray.At(glm::dot(point - ray.origin, normal) / slope);
}

Control3D::Hits Menu3D::HitTest(int device, const glm::mat4& parentMatrix, const Ray& ray)
{
    Hits hits = Control3D::HitTest(device, parentMatrix, ray);
    if (const auto point = RayIntersect(parentMatrix * GetLocalMatrix(), ray))
        hits.emplace_back(glm::distance(ray.origin, *point), shared_from_this());
    return hits;
}

std::optional<glm::vec2> Menu3D::MoveCrosshair(const DevicePose& pose) const
{
    const glm::mat4 world = GetWorldMatrix();
    const auto point = RayIntersect(world, Ray(pose));
    if (!point)
        return {};
    PrimaryControl3D::Instance()->crosshair.Set(*point);
    return glm::inverse(world) * glm::vec4(*point, 1);
}

void Menu3D::EndGrabOfLostDevice()
{
    if (grabDevice != NoDevice && !GetStateWithPose(grabDevice))
        grabDevice = NoDevice;
}

// --- Drawing

glm::vec4 Menu3D::GetBorderColour() const
{
    return {glm::vec3(IsHovered() ? 0.9f : 0.7f), 1};
}

glm::vec4 Menu3D::GetPulsingColour() const
{
    const glm::vec4 plain = colour.Get();
    if (!IsHovered())
        return plain;
    const float phase = float(PrimaryControl3D::Instance()->GetHoverTime() % 1000) / 1000;
    const float value = std::max({plain.r, plain.g, plain.b}),
                raised = value + 0.2f * std::sin(glm::pi<float>() * phase);
    return {value > 0 ? glm::vec3(plain) * raised / value : glm::vec3(raised), plain.a};   // hue and saturation stay
}

void Menu3D::DrawBackground(const glm::mat4& world)
{
    const glm::vec4 fill = GetColour(), border = GetBorderColour();
    if (fill.a == 0 && border.a == 0)
        return;
    const auto shaded = [&](float brightness) { return glm::vec4(glm::vec3(fill) * brightness, fill.a); };
    DrawPanel(GetCorners(world), {shaded(0.4f), shaded(0.6f), fill, shaded(0.8f)}, GetSize(), border);
}

}
