#include "vr/kit/Button3D.h"

#include "foundation/FitSize.h"
#include "gl/textures/GLTexture.h"
#include "vr/kit/PrimaryControl3D.h"
#include "vr/kit/Programs3D.h"

#include <optional>

namespace osmara {

// The function runs on the input thread. Without one, the button can't be clicked. Call this only once, because each
// call adds further handlers.
void Button3D::SetOnClick(std::function<void()> function)
{
    onClick = std::move(function);
    if (!onClick)
        return;
    const auto onGaze = [this](int, const DevicePose&) { return IsHovered() && ClickByGaze(); };
    const auto onController = [this](int, const DevicePose&, const ControllerState& state) {
        const bool isPressed = IsPressed(state);
        if (isPressed)
            ClickRepeatedly();
        return isPressed;   // consumes the input
    };
    Listen(&Interaction3D::GazeHandlers, ButtonPriority, onGaze);
    Listen(&Interaction3D::ControllerHandlers, ButtonPriority, onController);
}

bool Button3D::IsPressed(const ControllerState& state) const
{
    const bool isTouchpadInUse = state.IsTouched(TouchpadButton) || state.IsPressed(TriggerButton);
    return state.IsPressed(TouchpadButton) && isTouchpadInUse && IsHovered();
}

// Called in every input pass while the button is pressed. Clicks if the last click is more than half a second ago, so a
// held button clicks about twice a second. All buttons share the time of the last click, so that a held touchpad
// doesn't click every button that the ray crosses.
void Button3D::ClickRepeatedly() const
{
    constexpr int64_t repeatMilliseconds = 500;
    const int64_t now = Interaction3D::Instance()->passStart;
    const auto pointer = PrimaryControl3D::Instance();
    const int64_t lastClickTime = pointer->lastClickTime.value_or(now);   // the very first click is half a second late
    const bool clicksNow = now - lastClickTime > repeatMilliseconds;
    pointer->lastClickTime = clicksNow ? now : lastClickTime;
    if (clicksNow)
        onClick();
}

// Called in every input pass while the wearer looks at the button. After two seconds it clicks, once. Returns whether
// it has just clicked.
bool Button3D::ClickByGaze() const
{
    constexpr int64_t gazeMilliseconds = 2000;
    const auto pointer = PrimaryControl3D::Instance();
    const bool isLongEnough = pointer->GetHoverTime() > gazeMilliseconds;
    if (!isLongEnough) {   // the gaze has only just moved to this button, so it may click again
        pointer->hasGazeClicked = false;
        return false;
    }
    if (pointer->hasGazeClicked)
        return false;
    pointer->hasGazeClicked = true;
    onClick();
    return true;
}

// Both pictures get the size of the hovered one, so that the button doesn't change its size.
void PictureButton3D::DrawSelf(const glm::mat4& world)
{
    if (!picture || !hoverPicture)
        return;
    const glm::vec2 fittedSize = FitSize({hoverPicture->Width(), hoverPicture->Height()}, GetSize());
    const glm::mat4 inFrontOfPanel = world * Translation({0, 0, ContentOffset});
    DrawPicture(IsHovered() ? *hoverPicture : *picture, MakeCorners(inFrontOfPanel, fittedSize * pictureScale));
}

// `position` is relative to the middle of the panel, in metres. `pictureId` is the number of an embedded picture.
void AddPictureButton(Control3D& panel, const glm::vec3& position, int pictureId, std::function<void()> onClick)
{
    const auto button = MakeControl3D<PictureButton3D>(&panel, Translation(position));
    button->colour.Set({0.5, 0.5, 0.5, 1});
    button->SetSize({0.2, 0.2});
    button->pictureScale = 0.9f;
    button->picture = button->hoverPicture = GetResourceTexture(pictureId);
    button->SetOnClick(std::move(onClick));
    panel.AddChild(button);
}

}
