#pragma once

#include <glm/vec2.hpp>

#include <functional>
#include <vector>

namespace osmara {

// Flat shapes, each told by the distance of a point to its outline: negative inside. Lengths are pixels, y grows
// downwards.
using Point = glm::dvec2;
using Points = std::vector<Point>;
using Shape = std::function<double(Point)>;

Shape Disc(Point centre, double radius);
Shape Ellipse(Point centre, double acrossRadius, double downRadius);
Shape Box(double left, double top, double right, double bottom, double cornerRadius = 0);
Shape Polygon(const Points& corners, double cornerRadius = 0);   // the radius is added around it
Shape Line(const Points& points, double width);                  // with round ends
Shape Rim(Shape shape, double width);                            // the outline itself

Shape operator|(Shape a, Shape b);   // both together
Shape operator&(Shape a, Shape b);   // where both are
Shape operator-(Shape a, Shape b);   // the first without the second

Shape Moved(Shape shape, Point by);
Shape Turned(Shape shape, double degrees, Point about = {16, 16});   // clockwise
Shape Mirrored(Shape shape, double axis = 16);                       // left to right

// The points of an arc; 0 degrees is to the right, 90 down.
Points Arc(Point centre, double radius, double from, double to);
// A line with a head at its end.
Shape Arrow(const Points& points, double width, double headSize);

}
