#include "Shapes.h"

#include <glm/geometric.hpp>
#include <glm/trigonometric.hpp>

#include <algorithm>
#include <cmath>

namespace osmara {

Shape Disc(Point centre, double radius)
{
    return [=](Point p) { return glm::distance(p, centre) - radius; };
}

Shape Ellipse(Point centre, double acrossRadius, double downRadius)
{
    const Point radii(acrossRadius, downRadius);
    return [=](Point p) {
        const Point scaled = (p - centre) / radii;
        const double length = glm::length(scaled), slope = glm::length(scaled / radii);
        return slope > 0 ? length * (length - 1) / slope : -std::min(radii.x, radii.y);
    };
}

Shape Box(double left, double top, double right, double bottom, double cornerRadius)
{
    const Point centre((left + right) / 2, (top + bottom) / 2), half((right - left) / 2, (bottom - top) / 2);
    return [=](Point p) {
        const Point outside = glm::abs(p - centre) - half + cornerRadius;
        return glm::length(glm::max(outside, 0.0)) + std::min(std::max(outside.x, outside.y), 0.0) - cornerRadius;
    };
}

static double DistanceToSegment(Point p, Point a, Point b)
{
    const Point along = b - a;
    const double length = glm::dot(along, along);
    const double place = length > 0 ? std::clamp(glm::dot(p - a, along) / length, 0.0, 1.0) : 0;
    return glm::distance(p, a + along * place);
}

Shape Polygon(const Points& corners, double cornerRadius)
{
    return [=](Point p) {
        double nearest = 1e9;
        bool inside = false;
        for (size_t i = 0, j = corners.size() - 1; i < corners.size(); j = i++) {
            const Point a = corners[i], b = corners[j];
            nearest = std::min(nearest, DistanceToSegment(p, a, b));
            if ((a.y > p.y) != (b.y > p.y) && p.x < (b.x - a.x) * (p.y - a.y) / (b.y - a.y) + a.x)
                inside = !inside;
        }
        return (inside ? -nearest : nearest) - cornerRadius;
    };
}

Shape Line(const Points& points, double width)
{
    return [=](Point p) {
        double nearest = glm::distance(p, points[0]);
        for (size_t i = 1; i < points.size(); ++i)
            nearest = std::min(nearest, DistanceToSegment(p, points[i - 1], points[i]));
        return nearest - width / 2;
    };
}

Shape Rim(Shape shape, double width)
{
    return [=](Point p) { return std::abs(shape(p)) - width / 2; };
}

Shape operator|(Shape a, Shape b)
{
    return [=](Point p) { return std::min(a(p), b(p)); };
}

Shape operator&(Shape a, Shape b)
{
    return [=](Point p) { return std::max(a(p), b(p)); };
}

Shape operator-(Shape a, Shape b)
{
    return [=](Point p) { return std::max(a(p), -b(p)); };
}

Shape Moved(Shape shape, Point by)
{
    return [=](Point p) { return shape(p - by); };
}

Shape Turned(Shape shape, double degrees, Point about)
{
    const double c = std::cos(glm::radians(degrees)), s = std::sin(glm::radians(degrees));
    return [=](Point p) {
        const Point d = p - about;
        return shape(about + Point(c * d.x + s * d.y, c * d.y - s * d.x));
    };
}

Shape Mirrored(Shape shape, double axis)
{
    return [=](Point p) { return shape({2 * axis - p.x, p.y}); };
}

Points Arc(Point centre, double radius, double from, double to)
{
    Points points;
    constexpr int steps = 24;
    for (int i = 0; i <= steps; ++i) {
        const double angle = glm::radians(from + (to - from) * i / steps);
        points.push_back(centre + radius * Point(std::cos(angle), std::sin(angle)));
    }
    return points;
}

Shape Arrow(const Points& points, double width, double headSize)
{
    const Point tip = points.back(), along = glm::normalize(tip - points[points.size() - 2]), aside(-along.y, along.x);
    Points shaft = points;
    shaft.back() = tip - along * headSize;
    return Line(shaft, width) | Polygon({tip, tip - along * headSize + aside * headSize * 0.75,
                                         tip - along * headSize - aside * headSize * 0.75},
                                        0.3);
}

}
