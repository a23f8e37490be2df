#pragma once

#include "volume/filters/FilterPass.h"

namespace osmara {

// Pictures by which the search for a scan's plane of symmetry compares directions. Needs a current context.
class GLSLSymmetryFinder {
public:
    GLSLSymmetryFinder();

    // Looks through a 3D texture (GL_R32F) from the direction of two spherical angles, and fills a 2D texture
    // (GL_RGBA32F) with two pixels a millimetre. Of the samples above 0.15 along its ray a pixel holds: how far half
    // their span is from their mean depth, that depth, their mean value, and 1; (0, 0, 0, 1) where there are none.
    // The spacing is three numbers in millimetres. Show the picture only when it is finished: see FilterPass.h.
    bool Calculate(unsigned volume, unsigned image, glm::vec2 thetaPi, const float* spacing) const;

private:
    const FilterProgram program;
};

}
