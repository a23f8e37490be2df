#include "vr/kit/Slider3D.h"

#include "vr/kit/PrimaryControl3D.h"
#include "vr/kit/Programs3D.h"

namespace osmara {

Track3D::Track3D(Control3D* parent, const glm::mat4& transform, const glm::vec2& direction)
    : Menu3D(parent, transform), direction(direction)
{
}

void Track3D::SetFunctions(Getter getter, Setter setter)
{
    getValue = std::move(getter);
    setValue = std::move(setter);
    Listen(&Interaction3D::ControllerHandlers, 75, [this](int device, const DevicePose&, const ControllerState& state) {
        return IsHovered() && OnControllerState(device, state);
    });
}

bool Track3D::OnControllerState(int device, const ControllerState& state)
{
    const auto pointer = PrimaryControl3D::Instance();
    EndGrabOfLostDevice();
    if (state.IsPressed(TriggerButton)) {
        if (grabDevice == NoDevice) {
            grabDevice = device;
            pointer->locked = !pointer->locked;
            ShowControllerRays = !pointer->locked;
        }
        return true;
    }
    if (device == grabDevice)
        grabDevice = NoDevice;
    if (!pointer->locked || !state.IsPressed(TouchpadButton))
        return false;

    // Half a metre a second, with the thumb at the pad's edge.
    const float way = Interaction3D::Instance()->SecondsSinceLastPass() * glm::dot(state.touchpad, direction) / 2;
    const float former = getValue(), value = std::clamp(former + way / Length(), 0.0f, 1.0f);
    if (value != former)
        setValue(value, value - former);
    return true;
}

glm::vec4 Track3D::GetColour() const
{
    return PrimaryControl3D::Instance()->locked && IsHovered() ? glm::vec4(0.2, 1, 0.2, 1) : GetPulsingColour();
}

void Track3D::OnFrame()
{
    shownValue = getValue ? std::clamp(getValue(), 0.0f, 1.0f) : 0;
}

void Track3D::DrawSelf(const glm::mat4& world)
{
    const glm::vec2 size = glm::mix(GetSize(), glm::vec2(thickness), glm::abs(direction));
    const glm::vec2 centre = direction * (shownValue - 0.5f) * Length();
    DrawPanel(MakeCorners(world * Translation({0, 0, 0.0025}), size, centre),
              {{{0, 0, 0, 0}, {0, 0, 1, 0}, {1, 0, 0, 0}, {0, 1, 0, 0}}}, size, {0, 0, 0, 1});
}

}
