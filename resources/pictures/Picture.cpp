#include "Picture.h"

#include <glm/common.hpp>
#include <png.h>

#include <algorithm>
#include <cmath>

namespace osmara {

template <class Paint>
void Picture::Cover(const Shape& shape, Paint paint)
{
    constexpr int samples = 4;   // each way
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            double covered = 0;
            if (shape({x + 0.5, y + 0.5}) < 2)
                for (int i = 0; i < samples * samples; ++i) {
                    const Point place(x + (i % samples + 0.5) / samples, y + (i / samples + 0.5) / samples);
                    covered += std::clamp(0.5 - shape(place) * samples, 0.0, 1.0) / (samples * samples);
                }
            if (covered == 0)
                continue;
            const Ink color = paint(y + 0.5);
            const double alpha = covered * color.a;
            At(x, y) = At(x, y) * (1 - alpha) + glm::dvec4(color.r, color.g, color.b, 1) * alpha;
        }
}

void Picture::FillFlat(const Shape& shape, Ink color)
{
    Cover(shape, [&](double) { return color; });
}

void Picture::FillFade(const Shape& shape, Ink top, Ink bottom, double from, double to)
{
    Cover(shape, [&](double y) {
        const double place = std::clamp((y - from) / (to - from), 0.0, 1.0);
        Ink color = top;
        color.r += (bottom.r - top.r) * place;
        color.g += (bottom.g - top.g) * place;
        color.b += (bottom.b - top.b) * place;
        color.a += (bottom.a - top.a) * place;
        return color;
    });
}

void Picture::Fill(const Shape& shape, Ink color)
{
    const auto scaled = [&](double factor) {
        Ink result = color;
        result.r = std::min(color.r * factor, 1.0);
        result.g = std::min(color.g * factor, 1.0);
        result.b = std::min(color.b * factor, 1.0);
        return result;
    };
    FillFade(shape, scaled(1.1), scaled(0.84), 0, height);
}

void Picture::AddShadow(double strength)
{
    const Picture drawn = *this;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            double shade = 0;
            for (int row = std::max(y - 2, 0); row <= std::min(y + 2, height - 1); ++row)
                for (int column = std::max(x - 2, 0); column <= std::min(x + 2, width - 1); ++column) {
                    const double distance = std::hypot(column - x, row - y + 0.4);   // it falls a little downwards
                    shade = std::max(shade, drawn.pixels[size_t(row) * width + column].a *
                                                std::clamp(1.6 - 0.7 * distance, 0.0, 1.0));
                }
            glm::dvec4& pixel = At(x, y);
            pixel.a += (1 - pixel.a) * shade * strength;
        }
}

void Picture::Tint(Ink color, double strength)
{
    for (glm::dvec4& pixel : pixels) {
        const double brightness = 0.3 * pixel.r + 0.59 * pixel.g + 0.11 * pixel.b;
        const glm::dvec4 tinted(color.r * brightness * 1.3, color.g * brightness * 1.3, color.b * brightness * 1.3,
                                pixel.a);
        pixel = glm::min(pixel * (1 - strength) + tinted * strength, glm::dvec4(pixel.a));
    }
}

bool Picture::Save(const std::string& file) const
{
    std::vector<png_byte> bytes;
    for (const glm::dvec4& pixel : pixels) {
        const double alpha = std::max(pixel.a, 1e-6);
        for (const double value : {pixel.r / alpha, pixel.g / alpha, pixel.b / alpha, pixel.a})
            bytes.push_back(png_byte(std::lround(std::clamp(value, 0.0, 1.0) * 255)));
    }
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = png_uint_32(width);
    image.height = png_uint_32(height);
    image.format = PNG_FORMAT_RGBA;
    return png_image_write_to_file(&image, file.c_str(), 0, bytes.data(), 0, nullptr);
}

}
