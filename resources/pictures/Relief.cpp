#include "Relief.h"

#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include <algorithm>
#include <cmath>

namespace osmara {

static constexpr double nothing = -1e9;

Relief::Relief(int width, int height)
    : width(width * fine), height(height * fine), depth(size_t(this->width) * this->height, nothing),
      colors(depth.size(), Ink(0))
{
}

void Relief::Ball(glm::dvec3 centre, glm::dvec3 radii, Ink color)
{
    DrawBall(centre, radii, color);
    if (axis >= 0)
        DrawBall({2 * axis - centre.x, centre.y, centre.z}, radii, color);
}

void Relief::DrawBall(glm::dvec3 centre, glm::dvec3 radii, Ink color)
{
    centre *= fine;
    radii *= fine;
    const int top = std::max(int(centre.y - radii.y), 0), bottom = std::min(int(centre.y + radii.y) + 1, height - 1);
    const int left = std::max(int(centre.x - radii.x), 0), right = std::min(int(centre.x + radii.x) + 1, width - 1);
    for (int y = top; y <= bottom; ++y)
        for (int x = left; x <= right; ++x) {
            const double across = (x + 0.5 - centre.x) / radii.x, down = (y + 0.5 - centre.y) / radii.y;
            const double rest = 1 - across * across - down * down;
            if (rest <= 0)
                continue;
            const double z = centre.z + radii.z * std::sqrt(rest);
            const size_t i = size_t(y) * width + x;
            if (z > depth[i]) {
                depth[i] = z;
                colors[i] = color;
            }
        }
}

// A curve through b and c, whose neighbours are a and d.
static glm::dvec3 Between(glm::dvec3 a, glm::dvec3 b, glm::dvec3 c, glm::dvec3 d, double t)
{
    return b + 0.5 * t * (c - a + t * (2.0 * a - 5.0 * b + 4.0 * c - d + t * (3.0 * (b - c) + d - a)));
}

void Relief::Limb(const std::vector<Knot>& knots, Ink color)
{
    const int last = int(knots.size()) - 1;
    for (int i = 0; i < last; ++i) {
        const Knot &before = knots[std::max(i - 1, 0)], &from = knots[i], &to = knots[i + 1],
                   &after = knots[std::min(i + 2, last)];
        const int steps = std::max(int(glm::distance(from.place, to.place) * 2), 2);
        for (int step = 0; step <= steps; ++step) {
            const double t = double(step) / steps;
            Ball(Between(before.place, from.place, to.place, after.place, t),
                 glm::max(Between(before.radii, from.radii, to.radii, after.radii, t), glm::dvec3(0.5)), color);
        }
    }
}

// The mean over a square, leaving out the empty places.
static std::vector<double> Smoothed(const std::vector<double>& depth, int width, int height, int reach)
{
    std::vector<double> result = depth;
    for (int pass = 0; pass < 2; ++pass) {   // along the rows, then along the columns
        const std::vector<double> source = result;
        const int stride = pass == 0 ? 1 : width, lines = pass == 0 ? height : width,
                  length = pass == 0 ? width : height;
        const int lineStride = pass == 0 ? width : 1;
        for (int line = 0; line < lines; ++line)
            for (int i = 0; i < length; ++i) {
                const size_t here = size_t(line) * lineStride + size_t(i) * stride;
                if (source[here] == nothing)
                    continue;
                double sum = 0;
                int count = 0;
                for (int j = std::max(i - reach, 0); j <= std::min(i + reach, length - 1); ++j) {
                    const double value = source[size_t(line) * lineStride + size_t(j) * stride];
                    if (value != nothing && std::abs(value - source[here]) < 12 * reach) {
                        sum += value;
                        ++count;
                    }
                }
                result[here] = sum / count;
            }
    }
    return result;
}

void Relief::Render(Picture& picture, double softness) const
{
    const std::vector<double> surface = Smoothed(depth, width, height, std::max(int(softness * fine), 1));
    const std::vector<double> around = Smoothed(surface, width, height, 4 * fine);
    const glm::dvec3 light = glm::normalize(glm::dvec3(-0.45, -0.65, 0.75));
    const auto at = [&](int x, int y, double otherwise) {
        const double value = surface[size_t(std::clamp(y, 0, height - 1)) * width + std::clamp(x, 0, width - 1)];
        return value == nothing ? otherwise : value;
    };
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const size_t i = size_t(y) * width + x;
            if (depth[i] == nothing)
                continue;
            const double z = surface[i];
            const glm::dvec3 normal = glm::normalize(
                glm::dvec3(at(x - 1, y, z - 3) - at(x + 1, y, z - 3), at(x, y - 1, z - 3) - at(x, y + 1, z - 3), 2));
            const double lit = std::max(glm::dot(normal, light), 0.0);
            const double hollow = std::clamp(1 + (z - around[i]) / (9.0 * fine), 0.45, 1.1);   // hollows are darker
            const double far = std::clamp(1 + z / (130.0 * fine), 0.45, 1.0);   // and so is what lies behind
            const double shade = (0.3 + 0.75 * lit) * hollow * far, shine = 0.25 * std::pow(lit, 24);
            const Ink& color = colors[i];
            glm::dvec4& pixel = picture.At(x / fine, y / fine);
            const auto channel = [&](double value) { return std::min(value * shade + shine, 1.0); };
            pixel += glm::dvec4(channel(color.r), channel(color.g), channel(color.b), 1) / double(fine * fine);
        }
}

}
