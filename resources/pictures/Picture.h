#pragma once

#include "Shapes.h"

#include <glm/vec4.hpp>

#include <string>
#include <vector>

namespace osmara {

struct Ink {
    double r, g, b, a = 1;   // 0 to 1
    constexpr Ink(int rgb, double alpha = 1)
        : r((rgb >> 16 & 255) / 255.0), g((rgb >> 8 & 255) / 255.0), b((rgb & 255) / 255.0), a(alpha)
    {
    }
};

// The few colours that all pictures share.
namespace ink {
inline constexpr Ink light = 0xE9EEF4, grey = 0x93A3B5, dark = 0x3A4552;
inline constexpr Ink blue = 0x4FA6FA, green = 0x45C486, amber = 0xF7B53C, red = 0xE5484D, bone = 0xF1E3CB;
}

class Picture {
public:
    Picture(int width, int height) : width(width), height(height), pixels(size_t(width) * height) {}

    // Paints a shape over what is there, lit a little from above.
    void Fill(const Shape& shape, Ink color);
    void FillFlat(const Shape& shape, Ink color);
    // From one colour at the top to another at the bottom of a range.
    void FillFade(const Shape& shape, Ink top, Ink bottom, double from, double to);

    // Puts a soft dark rim around all that is there, so that it reads on light ground too.
    void AddShadow(double strength = 0.6);
    void Tint(Ink color, double strength);   // towards a colour, lights stay light

    glm::dvec4& At(int x, int y) { return pixels[size_t(y) * width + x]; }   // multiplied by alpha
    int Width() const { return width; }
    int Height() const { return height; }
    bool Save(const std::string& file) const;

private:
    template <class Paint>
    void Cover(const Shape& shape, Paint paint);

    int width, height;
    std::vector<glm::dvec4> pixels;
};

}
