#include "gui/widgets/WheelColor.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace osmara {

// The components must be scaled so that the largest exceeds the smallest by 1.
static double HueDegrees(double red, double green, double blue)
{
    const double largest = std::max({red, green, blue});
    if (largest == red)   // from magenta to yellow; before red, the result would be negative
        return (green - blue) * 60 + (green < blue ? 360 : 0);
    if (largest == green)   // from yellow to cyan
        return (blue - red) * 60 + 120;
    return (red - green) * 60 + 240;   // from cyan to magenta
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
    angle = static_cast<float>((360 - hueDegrees) * std::numbers::pi / 180);   // y grows downwards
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

// Converts hue, saturation and brightness to red, green and blue. The hue is rounded to whole degrees.
Color WheelColor::ToColor() const
{
    // The hue grows counterclockwise, but `angle` clockwise. 720 is added so that the result is never negative.
    constexpr float degreesPerRadian = 57.295776f;
    const int hueDegrees = (720 - static_cast<int>(angle * degreesPerRadian)) % 360;

    // In each sector of 60 degrees, one component has its highest value, one its lowest, and one rises or falls.
    const int sector = hueDegrees / 60;
    const float fraction = hueDegrees / 60.0f - sector;   // of the sector
    const float highest = brightness, lowest = (1 - saturation) * highest;
    const float falling = (1 - saturation * fraction) * highest;
    const float rising = (1 - (1 - fraction) * saturation) * highest;
    const float sectors[6][3] = {{highest, rising, lowest},  {falling, highest, lowest}, {lowest, highest, rising},
                                 {lowest, falling, highest}, {rising, lowest, highest},  {highest, lowest, falling}};

    const auto toByte = [](float fractionOfByte) { return static_cast<int>(fractionOfByte * 255); };
    const auto& [red, green, blue] = sectors[sector];
    return Color(toByte(red), toByte(green), toByte(blue), toByte(opacity));
}

}
