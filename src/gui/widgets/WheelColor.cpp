#include "gui/widgets/WheelColor.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace osmara {

// Returns 0 for red, 120 for green, 240 for blue, and less than 360 for all colours. The components must be scaled so
// that the largest exceeds the smallest by 1. Then each difference below is between -1 and 1, which is 60 degrees.
static double HueDegrees(double red, double green, double blue)
{
    const double largest = std::max({red, green, blue});
    if (largest == red)   // between magenta and red, a whole turn is added, so that the result is not negative
        return (green - blue) * 60 + (green < blue ? 360 : 0);
    if (largest == green)
        return (blue - red) * 60 + 120;
    return (red - green) * 60 + 240;
}

// Black and greys have no hue: they get that of red.
WheelColor::WheelColor(const Color& color)
{
    const double value = std::max({color.r, color.g, color.b}) / 255.0;
    double hueDegrees = 0, chroma = 0;
    if (value > 0) {
        // The components of this colour at full brightness.
        const double red = color.r / 255.0 / value, green = color.g / 255.0 / value, blue = color.b / 255.0 / value;
        chroma = 1 - std::min({red, green, blue});
        if (chroma > 0)
            hueDegrees = HueDegrees(red / chroma, green / chroma, blue / chroma);
    }
    angle = static_cast<float>((360 - hueDegrees) * std::numbers::pi / 180);   // clockwise; ToColor does the reverse
    saturation = static_cast<float>(chroma);
    brightness = static_cast<float>(value);
    opacity = static_cast<float>(color.a / 255.0);
}

// Takes hue and saturation from a point relative to the centre of the wheel, and keeps the brightness.
void WheelColor::SetFromPoint(float x, float y, float radius)
{
    angle = std::atan2(y, x);
    const float distance = std::sqrt(x * x + y * y);
    saturation = distance > 0 ? std::min(distance, radius) / radius : 0;
}

// Returns from 0 to 359. The hue grows counterclockwise, but the angle of a WheelColor clockwise.
static int HueFromAngle(float angle)
{
    constexpr float degreesPerRadian = 57.295776f;
    const int clockwiseDegrees = static_cast<int>(angle * degreesPerRadian);   // from -180 to 360
    return (720 - clockwiseDegrees) % 360;   // 720 instead of 0, so that this is never negative
}

static int ToByte(float fraction)
{
    return static_cast<int>(fraction * 255);
}

// Converts hue, saturation and brightness to red, green and blue. The hue is rounded to whole degrees.
Color WheelColor::ToColor() const
{
    const int hueDegrees = HueFromAngle(angle);
    const int sector = hueDegrees / 60;
    const float fraction = hueDegrees / 60.0f - sector;   // of the sector

    // In each sector of 60 degrees, one component has its highest value, one its lowest, and one rises or falls.
    const float highest = brightness, lowest = (1 - saturation) * highest;
    const float falling = (1 - saturation * fraction) * highest;
    const float rising = (1 - (1 - fraction) * saturation) * highest;
    const struct {
        float red, green, blue;
    } sectors[] = {
        {highest, rising, lowest},    // from red to yellow
        {falling, highest, lowest},   // to green
        {lowest, highest, rising},    // to cyan
        {lowest, falling, highest},   // to blue
        {rising, lowest, highest},    // to magenta
        {highest, lowest, falling},   // to red
    };
    const auto& [red, green, blue] = sectors[sector];
    return Color(ToByte(red), ToByte(green), ToByte(blue), ToByte(opacity));
}

}
