#include "gui/widgets/WheelColor.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace osmara {

static double HueDegrees(double r, double g, double b)
{
    const double most = std::max({r, g, b});
    if (most == r)
        return (g - b) * 60 + (g < b ? 360 : 0);
    return most == g ? (b - r) * 60 + 120 : (r - g) * 60 + 240;
}

WheelColor::WheelColor(const Color& color)
{
    const double value = std::max({color.r, color.g, color.b}) / 255.0;
    double hue = 0, chroma = 0;
    if (value > 0) {
        const double r = color.r / 255.0 / value, g = color.g / 255.0 / value, b = color.b / 255.0 / value;
        chroma = 1 - std::min({r, g, b});
        if (chroma > 0)
            hue = HueDegrees(r / chroma, g / chroma, b / chroma);
    }
    angle = static_cast<float>((360 - hue) * std::numbers::pi / 180);
    saturation = static_cast<float>(chroma);
    brightness = static_cast<float>(value);
    opacity = static_cast<float>(color.a / 255.0);
}

void WheelColor::Pick(float x, float y, float radius)
{
    angle = std::atan2(y, x);
    const float distance = std::sqrt(x * x + y * y);
    saturation = distance > 0 ? std::min(distance, radius) / radius : 0;
}

Color WheelColor::ToColor() const
{
    const int hue = (720 - static_cast<int>(angle * 57.295776f)) % 360;
    const int sector = hue / 60;
    const float f = hue / 60.0f - sector, v = brightness;
    const float p = (1 - saturation) * v, q = (1 - saturation * f) * v, t = (1 - (1 - f) * saturation) * v;
    const float sectors[6][3] = {{v, t, p}, {q, v, p}, {p, v, t}, {p, q, v}, {t, p, v}, {v, p, q}};
    const auto byte = [](float part) { return static_cast<int>(part * 255); };
    const float* rgb = sectors[sector];
    return Color(byte(rgb[0]), byte(rgb[1]), byte(rgb[2]), byte(opacity));
}

}
