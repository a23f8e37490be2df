#include "gui/widgets/Slider.h"

#include "foundation/Settings.h"
#include "gl/GLScopes.h"
#include "gl/text/Font.h"
#include "gl/textures/GLTexture.h"
#include "gui/BindWeak.h"
#include "gui/Drawing.h"
#include "gui/HeadControl.h"
#include "gui/widgets/Menu.h"
#include "gui/widgets/WidgetPictures.h"

#include <GL/glew.h>
#include <algorithm>

namespace osmara {

Slider::Slider(String name, int top, int left, int width, int height, bool horizontal)
    : Control(std::move(name), top, left, width, height), horizontal(horizontal),
      cap(GetResourceTexture(horizontal ? WidgetPicture::HorizontalSliderCap : WidgetPicture::VerticalSliderCap)),
      track(GetResourceTexture(horizontal ? WidgetPicture::HorizontalSliderTrack : WidgetPicture::VerticalSliderTrack)),
      thumb(GetResourceTexture(WidgetPicture::SliderThumb))
{
}

// From now on, the slider shows and changes this value, between `newMin` at the start of the track and `newMax` at its
// end. With null, it only has its position. `newDefault` is what the slider's menu offers as the default.
void Slider::Bind(Relaxed<float>* value, float newDefault, float newMin, float newMax)
{
    bound = value;
    defaultValue = newDefault;
    minValue = newMin;
    maxValue = newMax;
    FollowBoundValue();
}

void Slider::Notify()
{
    valueChanged(SharedFromThisAs<Slider>(), GetValue());
}

// Moves the thumb, and changes the bound value.
void Slider::SetPosition(float newPosition, bool notify)
{
    const bool isBeyondStart = newPosition > 0;   // false for NaN, too
    const float clampedPosition = isBeyondStart ? std::min(newPosition, 1.f) : 0;
    position = clampedPosition;
    if (Relaxed<float>* const value = bound)
        *value = ValueAt(clampedPosition);
    // Don't read the bound value again: a form that sets it in every frame may already have changed it back.
    if (notify)
        valueChanged(SharedFromThisAs<Slider>(), bound ? ValueAt(clampedPosition) : clampedPosition);
}

// Moves the thumb to the bound value, which others may have changed. An empty range has only the position 0.
void Slider::FollowBoundValue() const
{
    if (!bound)
        return;
    const float range = maxValue - minValue;
    position = range == 0 ? 0 : (GetValue() - minValue) / range;
}

float Slider::GetPosition() const
{
    FollowBoundValue();
    return position;
}

float Slider::GetValue() const
{
    const Relaxed<float>* const value = bound;
    return value ? *value : position;
}

// The slider gets the given length, but is always as thick as a line of text.
void Slider::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    const int thickness = GuiMetrics().GetLineHeight();
    if (horizontal)
        Control::SetBounds(newTop, newLeft, newWidth, thickness);
    else
        Control::SetBounds(newTop, newLeft, thickness, newHeight);
}

// --- Input

// Moves the thumb to the pointer. The track has a cap at each end, and the thumb's centre moves between the middles of
// the two caps.
void Slider::OnLeftClick(MouseEventArgs& event)
{
    if (event.handled || disabled)
        return;
    SetKeyboardFocus(nullptr);   // ends typing in a text box
    const double capLength = CapLength();
    const double usableLength = (horizontal ? width : height) - capLength;
    const double pointerFromStart = horizontal ? event.x - left : event.y - top;
    const double offset = pointerFromStart - capLength / 2;
    constexpr bool notify = true;
    SetPosition(usableLength > 0 ? static_cast<float>(offset / usableLength) : 0, notify);
    event.handled = true;
}

void Slider::OnLeftDrag(MouseEventArgs& event)
{
    OnLeftClick(event);
}

// Only a vertical slider moves with the wheel, but a horizontal one sends its signal, too.
void Slider::OnMouseWheel(MouseEventArgs& event)
{
    if (event.handled || disabled)
        return;
    if (!horizontal) {
        constexpr float stepSize = 1.0f / 16;   // of the track
        const bool isUpwards = event.wheel > 0;
        constexpr bool notify = false;   // this is done below
        SetPosition(GetPosition() + (isUpwards ? -stepSize : stepSize), notify);
    }
    Notify();
    event.handled = true;
}

// Opens a menu that sets the bound value, or the position of a slider that is not bound. While the GUI is invisible,
// the menu would be, too.
void Slider::OnRightClick(MouseEventArgs& event)
{
    if (event.handled || Settings::GuiOpacity == 0)
        return;
    const auto menu = MakeControl<Menu>();
    menu->AddItem("Set Minimum", BindWeak(this, &Slider::SetFromMenu, &Slider::minValue, 0.f));
    menu->AddItem("Set Default", BindWeak(this, &Slider::SetFromMenu, &Slider::defaultValue, 0.5f));
    menu->AddItem("Set Maximum", BindWeak(this, &Slider::SetFromMenu, &Slider::maxValue, 1.f));
    constexpr bool raise = true;
    menu->Show(raise);
    event.handled = true;
}

// The user has chosen an item of the menu: `valueIfBound` is the minimum, the default or the maximum.
void Slider::SetFromMenu(Relaxed<float> Slider::*valueIfBound, float positionIfUnbound)
{
    if (Relaxed<float>* const value = bound)
        *value = this->*valueIfBound;
    else
        position = positionIfUnbound;
    Notify();
}

// --- Drawing

// Returns the length of each end of the track.
int Slider::CapLength() const
{
    return horizontal ? cap->Width() : cap->Height();
}

// Returns the distance from the start of the track. If the bound value is out of range, the thumb stays at that end of
// the track. Otherwise it would be drawn somewhere in the form.
int Slider::ThumbCentre() const
{
    const int usableLength = (horizontal ? width : height) - CapLength();
    const int offset = static_cast<int>(usableLength * std::clamp(GetPosition(), 0.f, 1.f));
    constexpr int thumbShift = 2;   // the thumb is drawn slightly beyond its exact position
    return CapLength() / 2 + offset + thumbShift;
}

void Slider::Draw()
{
    DrawTrack();
    DrawThumb();
    DrawValueAtPointer();
}

// Draws a cap at each end, the second one mirrored, and stretches the picture of the track between them.
void Slider::DrawTrack() const
{
    const int right = width, bottom = height, capWidth = cap->Width(), capHeight = cap->Height();
    SetGuiColor(Color::White);
    DrawPicture(*cap, 0, 0, capWidth, capHeight);
    if (horizontal) {
        DrawPicture(*track, capWidth, 0, right - capWidth, track->Height());
        DrawPicture(*cap, right - capWidth, 0, right, capHeight, Mirror::Horizontally);
    } else {
        DrawPicture(*track, 0, capHeight, track->Width(), bottom - capHeight);
        DrawPicture(*cap, 0, bottom - capHeight, capWidth, bottom, Mirror::Vertically);
    }
}

void Slider::DrawThumb() const
{
    const int centre = ThumbCentre(), halfWidth = thumb->Width() / 2, halfHeight = thumb->Height() / 2;
    SetGuiColor(disabled ? Color::Grey : Color::White);
    if (horizontal)
        DrawPicture(*thumb, centre - halfWidth, 0, centre + halfWidth, thumb->Height());
    else
        DrawPicture(*thumb, 0, centre - halfHeight, thumb->Width(), centre + halfHeight);
}

// Shows the value while the user moves the thumb. Neither the edges of a form nor those of a list cut it off.
void Slider::DrawValueAtPointer() const
{
    const MouseEventArgs pointer = LastGuiMouseEvent();
    if (!pointer.leftDown || !IsMouseOver() || !GuiFont)
        return;
    constexpr int distance = 20;
    const Unclipped unclipped;
    const PushedMatrix matrix;
    glLoadIdentity();   // the pointer's position is relative to the window, not to this control
    GuiFont->DrawTextWithBackground(Color::White, int(pointer.x) + distance, int(pointer.y) + distance,
                                    String(double(GetValue())), Color::Black);
}

// Draws the bar first, so that it is behind the track and the thumb.
void IncrementalSlider::Draw()
{
    constexpr int halfThickness = 2;
    const int barStart = CapLength() / 2, barEnd = ThumbCentre();
    SetGuiColor(disabled ? Color::DarkGrey : Color::White);
    if (horizontal)
        FillBox(barStart, height / 2 - halfThickness, barEnd, height / 2 + halfThickness);
    else
        FillBox(width / 2 - halfThickness, barStart, width / 2 + halfThickness, barEnd);
    Slider::Draw();
}

}
