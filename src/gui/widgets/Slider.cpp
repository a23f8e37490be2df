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

static float ClampPosition(float position)
{
    const bool isBeyondStart = position > 0;   // false for NaN, too
    return isBeyondStart ? std::min(position, 1.f) : 0;
}

// Moves the thumb, and changes the bound value. The signal contains the new value, or the position if none is bound.
void Slider::SetPosition(float newPosition, bool notify)
{
    const float clampedPosition = ClampPosition(newPosition);
    position = clampedPosition;
    float newValue = clampedPosition;
    if (Relaxed<float>* const boundValue = bound) {
        newValue = ValueAt(clampedPosition);
        *boundValue = newValue;
    }
    // Don't read the bound value again: a form that sets it in every frame may already have changed it back.
    if (notify)
        valueChanged(SharedFromThisAs<Slider>(), newValue);
}

// An empty range has only the position 0.
float Slider::PositionOf(float value) const
{
    const float range = maxValue - minValue;
    return range == 0 ? 0 : (value - minValue) / range;
}

// Others may change the bound value at any time, and don't tell the slider. So `position` is updated before each use.
void Slider::FollowBoundValue() const
{
    if (bound)
        position = PositionOf(GetValue());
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

// Moves the thumb's centre to the pointer.
void Slider::OnLeftClick(MouseEventArgs& event)
{
    if (event.handled || disabled)
        return;
    SetKeyboardFocus(nullptr);   // ends typing in a text box
    const double pointerFromStart = horizontal ? event.x - left : event.y - top;
    const double thumbOffset = pointerFromStart - CapLength() / 2.0;
    const int thumbPathLength = ThumbPathLength();
    constexpr bool notify = true;
    SetPosition(thumbPathLength > 0 ? static_cast<float>(thumbOffset / thumbPathLength) : 0, notify);
    event.handled = true;
}

void Slider::OnLeftDrag(MouseEventArgs& event)
{
    OnLeftClick(event);
}

// The wheel moves only a vertical slider. A horizontal one handles the event, too, but sends its unchanged value.
void Slider::OnMouseWheel(MouseEventArgs& event)
{
    if (event.handled || disabled)
        return;
    constexpr float stepSize = 1.0f / 16;   // of the track
    const float step = event.wheel > 0 ? -stepSize : stepSize;
    constexpr bool notify = false;   // Notify does this below
    if (!horizontal)
        SetPosition(GetPosition() + step, notify);
    Notify();
    event.handled = true;
}

// Opens a menu that sets the bound value to its minimum, default or maximum. A slider that is not bound moves to the
// start, the middle or the end. While the GUI is invisible, the menu would be, too.
void Slider::OnRightClick(MouseEventArgs& event)
{
    if (event.handled || Settings::GuiOpacity == 0)
        return;
    const auto menu = MakeControl<Menu>();
    menu->AddItem("Set Minimum", BindWeak(this, &Slider::SetToMinimum));
    menu->AddItem("Set Default", BindWeak(this, &Slider::SetToDefault));
    menu->AddItem("Set Maximum", BindWeak(this, &Slider::SetToMaximum));
    constexpr bool raise = true;
    menu->Show(raise);
    event.handled = true;
}

// Changes the bound value. A slider without one only has a position on its track, from 0 to 1.
void Slider::SetValueOrPosition(float valueIfBound, float positionIfUnbound)
{
    if (Relaxed<float>* const value = bound)
        *value = valueIfBound;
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

// The track has a cap at each end. The thumb's centre moves from the middle of one cap to the middle of the other.
int Slider::ThumbPathLength() const
{
    return (horizontal ? width : height) - CapLength();
}

// Returns the distance from the start of the track. If the bound value is out of range, the thumb stays at that end of
// the track. Otherwise it would be drawn somewhere in the form.
int Slider::ThumbCentre() const
{
    const int offset = static_cast<int>(ThumbPathLength() * std::clamp(GetPosition(), 0.f, 1.f));
    constexpr int thumbShift = 2;   // pixels by which the thumb is drawn beyond its exact position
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

// Along the track, the thumb's centre is at ThumbCentre. In the other direction, the thumb begins at the control's
// edge.
void Slider::DrawThumb() const
{
    const int centre = ThumbCentre(), halfWidth = thumb->Width() / 2, halfHeight = thumb->Height() / 2;
    SetGuiColor(disabled ? Color::Grey : Color::White);
    if (horizontal)
        DrawPicture(*thumb, centre - halfWidth, 0, centre + halfWidth, thumb->Height());
    else
        DrawPicture(*thumb, 0, centre - halfHeight, thumb->Width(), centre + halfHeight);
}

// Shows the value beside the pointer while the user moves the thumb. Neither the edges of a form nor those of a list
// cut it off.
void Slider::DrawValueAtPointer() const
{
    const MouseEventArgs pointer = LastGuiMouseEvent();
    const bool isMovingThumb = pointer.leftDown && IsMouseOver();
    if (!isMovingThumb || !GuiFont)
        return;
    const Unclipped unclipped;
    const PushedMatrix matrix;
    glLoadIdentity();   // the pointer's position is relative to the window, not to this control
    constexpr int gapToPointer = 20;
    GuiFont->DrawTextWithBackground(Color::White, int(pointer.x) + gapToPointer, int(pointer.y) + gapToPointer,
                                    String(double(GetValue())), Color::Black);
}

// Draws the bar from the start of the track to the thumb. The rest follows in front of it.
void IncrementalSlider::Draw()
{
    constexpr int halfThickness = 2;
    const int barStart = CapLength() / 2, barEnd = ThumbCentre();   // along the track
    const int barMiddle = (horizontal ? height : width) / 2;        // in the other direction
    SetGuiColor(disabled ? Color::DarkGrey : Color::White);
    if (horizontal)
        FillBox(barStart, barMiddle - halfThickness, barEnd, barMiddle + halfThickness);
    else
        FillBox(barMiddle - halfThickness, barStart, barMiddle + halfThickness, barEnd);
    Slider::Draw();
}

}
