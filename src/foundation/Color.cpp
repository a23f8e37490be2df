#include "foundation/Color.h"

namespace osmara {

// Reads two digits each for red, green, blue and, if there are eight, alpha. Fewer than six give transparent black.
Color::Color(const String& hex) : Color(0, 0, 0, 0)
{
    constexpr int opaque = 255;
    const std::vector<uint8_t> bytes = FromHex(hex);
    if (bytes.size() >= 3)
        *this = Color(bytes[0], bytes[1], bytes[2], bytes.size() > 3 ? bytes[3] : opaque);
}

String ToHex(const Color& color)
{
    return ToHex(std::vector<uint8_t>{color.r, color.g, color.b, color.a});
}

glm::vec4 ColorToVec4(const Color& color)
{
    return glm::vec4(color.r, color.g, color.b, color.a) / 255.0f;
}

Color ScaleColor(const Color& color, double factor)
{
    return {static_cast<int>(color.r * factor), static_cast<int>(color.g * factor), static_cast<int>(color.b * factor),
            color.a};
}

}
