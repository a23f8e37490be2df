#include "vr/kit/Slider3D.h"

#include "vr/kit/PrimaryControl3D.h"
#include "vr/kit/Programs3D.h"

namespace osmara {

Track3D::Track3D(Control3D* parent, const glm::mat4& transform, const glm::vec2& direction)
    : Menu3D(parent, transform), direction(direction)
{
}

// Call this only once, because each call adds another handler.
void Track3D::SetFunctions(Getter getter, Setter setter)
{
    getValue = std::move(getter);
    setValue = std::move(setter);
    const auto onController = [this](int device, const DevicePose&, const ControllerState& state) {
        return IsHovered() && OnControllerState(device, state);
    };
    Listen(&Interaction3D::ControllerHandlers, SliderPriority, onController);
}

// Each press of the trigger locks the pointer to the slider, or unlocks it. While it is locked, the pressed touchpad
// moves the knob. Called in every input pass for each controller. Returns whether the input is consumed.
bool Track3D::OnControllerState(int device, const ControllerState& state)
{
    const auto pointer = PrimaryControl3D::Instance();
    const bool isNewPress = UpdateGrab(device, state);
    if (isNewPress) {
        pointer->locked = !pointer->locked;
        ShowControllerRays = !pointer->locked;
    }
    if (state.IsPressed(TriggerButton))
        return true;

    const bool isMovingKnob = pointer->locked && state.IsPressed(TouchpadButton);
    if (isMovingKnob)
        MoveKnob(state.touchpad);
    return isMovingKnob;
}

// `thumbPosition` is on the touchpad, from -1 to 1. The farther the thumb is from the middle, the faster the knob
// moves: by half a metre per second at the edge.
void Track3D::MoveKnob(const glm::vec2& thumbPosition)
{
    const float metres = Interaction3D::Instance()->SecondsSinceLastPass() * glm::dot(thumbPosition, direction) / 2;
    const float oldValue = getValue();
    const float newValue = std::clamp(oldValue + metres / LengthMetres(), 0.0f, 1.0f);
    if (newValue != oldValue)
        setValue(newValue, newValue - oldValue);
}

glm::vec4 Track3D::GetColour() const
{
    constexpr glm::vec4 green(0.2, 1, 0.2, 1);
    const bool isPointerLockedHere = PrimaryControl3D::Instance()->locked && IsHovered();
    return isPointerLockedHere ? green : GetPulsingColour();
}

void Track3D::OnFrame()
{
    valueInFrame = getValue ? std::clamp(getValue(), 0.0f, 1.0f) : 0;
}

// Draws the knob, as a black frame across the track. The track itself is the panel's background.
void Track3D::DrawSelf(const glm::mat4& world)
{
    constexpr float metresBeforeTrack = 0.0025f;
    const bool isHorizontal = direction.x != 0;
    const glm::vec2 trackSize = GetSize();
    const glm::vec2 size = isHorizontal ? glm::vec2(thickness, trackSize.y) : glm::vec2(trackSize.x, thickness);
    const glm::vec2 centre = direction * (valueInFrame - 0.5f) * LengthMetres();
    const Corners corners = MakeCorners(world * Translation({0, 0, metresBeforeTrack}), size, centre);

    constexpr glm::vec4 transparent(0), black(0, 0, 0, 1);
    DrawPanel(corners, {transparent, transparent, transparent, transparent}, size, black);
}

}
