#pragma once

#include "Picture.h"

#include <glm/vec3.hpp>

namespace osmara {

// A picture in relief: everything is made of balls, z grows towards the viewer, and light falls from the upper left.
class Relief {
public:
    Relief(int width, int height);

    void Ball(glm::dvec3 centre, glm::dvec3 radii, Ink color);

    struct Knot {
        glm::dvec3 place, radii;
        Knot(glm::dvec3 place, double radius) : place(place), radii(radius) {}
        Knot(glm::dvec3 place, glm::dvec3 radii) : place(place), radii(radii) {}
    };
    // A limb that runs smoothly through the knots.
    void Limb(const std::vector<Knot>& knots, Ink color);

    // Everything that follows is drawn on both sides of this axis.
    void MirrorAt(double x) { axis = x; }
    void EndMirror() { axis = -1; }

    // softness: how far the creases between the balls are smoothed, in pixels.
    void Render(Picture& picture, double softness) const;

private:
    void DrawBall(glm::dvec3 centre, glm::dvec3 radii, Ink color);

    static constexpr int fine = 3;   // samples for each pixel, each way
    int width, height;
    double axis = -1;
    std::vector<double> depth;
    std::vector<Ink> colors;
};

}
