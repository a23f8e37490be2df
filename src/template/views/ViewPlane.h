#pragma once

#include <glm/mat4x4.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>

namespace osmara {

// From the space of the views to a slice's own axes. The rows are the direction that runs to the right on the screen,
// the one that runs along its height, and the depth.
inline constexpr glm::dmat4 AxialPlane(1);
inline constexpr glm::dmat4 SagittalPlane(0, 0, 1, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1);
inline constexpr glm::dmat4 CoronalPlane(1, 0, 0, 0, 0, 0, 1, 0, 0, 1, 0, 0, 0, 0, 0, 1);

// How a slice stands on the screen: turns places there into points, and drags into ways. All results are in the space
// of the views; on the screen y grows downwards.
struct ViewPlane {
    glm::dmat4 orientation{1};
    bool flipVertical = false;   // the second row points up on the screen
    bool negateNormal = false;   // the third row points at the eye, not away from it

    // As it is shown everywhere: with the head up, where the head is in the plane.
    static ViewPlane Upright(const glm::dmat4& orientation);

    glm::dvec3 Across() const { return Row(0); }
    glm::dvec3 Along() const { return Row(1); }
    glm::dvec3 Depth() const { return Row(2); }
    int DepthAxis() const;   // of the views' axes the one that runs through the slices: 2 for an axial one
    glm::dvec3 Normal() const { return negateNormal ? -Depth() : Depth(); }   // turns about it are clockwise

    glm::dmat4 ScreenFromView() const;
    // The point that far from the middle of the picture, on the slice through the other one. The origin for no number.
    glm::dvec3 PointAt(const glm::dvec2& fromMiddleMm, const glm::dvec3& onSlice) const;
    glm::dvec2 InPlane(const glm::dvec2& drag) const { return {drag.x, flipVertical ? -drag.y : drag.y}; }
    glm::dvec3 Way(const glm::dvec2& drag) const { return InPlane(drag).x * Across() + InPlane(drag).y * Along(); }

private:
    glm::dvec3 Row(int row) const { return {orientation[0][row], orientation[1][row], orientation[2][row]}; }
};

}
