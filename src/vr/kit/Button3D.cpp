#include "vr/kit/Button3D.h"

#include "foundation/FitSize.h"
#include "gl/textures/GLTexture.h"
#include "vr/kit/PrimaryControl3D.h"
#include "vr/kit/Programs3D.h"

#include <utility>

namespace osmara {

constexpr int64_t RepeatMilliseconds = 500, DwellMilliseconds = 2000;

void Button3D::SetOnClick(std::function<void()> function)
{
    onClick = std::move(function);
    if (!onClick)
        return;
    Listen(&Interaction3D::GazeHandlers, 100, [this](int, const DevicePose&) { return IsHovered() && OnDwell(); });
    Listen(&Interaction3D::ControllerHandlers, 100,
           [this](int, const DevicePose&, const ControllerState& state) { return OnPress(state); });
}

bool Button3D::OnPress(const ControllerState& state) const
{
    if (!state.IsPressed(TouchpadButton) || !(state.IsTouched(TouchpadButton) || state.IsPressed(TriggerButton)) ||
        !IsHovered())
        return false;
    const int64_t now = Interaction3D::Instance()->passStart;
    const auto pointer = PrimaryControl3D::Instance();
    if (!pointer->lastPress)
        pointer->lastPress = now;
    if (now - *pointer->lastPress > RepeatMilliseconds) {
        pointer->lastPress = now;
        onClick();
    }
    return true;
}

bool Button3D::OnDwell() const
{
    const auto pointer = PrimaryControl3D::Instance();
    const bool hasDwelt = pointer->GetHoverTime() > DwellMilliseconds;
    if (std::exchange(pointer->hasDwelt, hasDwelt) || !hasDwelt)
        return false;
    onClick();
    return true;
}

void PictureButton3D::DrawSelf(const glm::mat4& world)
{
    if (!picture || !hoverPicture)
        return;
    const glm::vec2 size = FitSize({hoverPicture->Width(), hoverPicture->Height()}, GetSize());
    DrawPicture(IsHovered() ? *hoverPicture : *picture,
                MakeCorners(world * Translation({0, 0, ContentOffset}), size * pictureScale));
}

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
