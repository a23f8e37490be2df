#pragma once

#include "foundation/String.h"
#include "volume/RendererState.h"

#include <array>

namespace osmara {

// The sides of the patient that can be cut away. A normal points to the part that goes.
struct ClipDirection {
    const char* name;
    glm::dvec4 normal;
};

inline constexpr std::array<ClipDirection, 6> ClipDirections{{{"Left", {1, 0, 0, 1}},
                                                              {"Right", {-1, 0, 0, 1}},
                                                              {"Anterior", {0, -1, 0, 1}},
                                                              {"Posterior", {0, 1, 0, 1}},
                                                              {"Inferior", {0, 0, -1, 1}},
                                                              {"Superior", {0, 0, 1, 1}}}};

int ClipDirectionIndex(const String& name);           // -1 for any other
glm::dvec4 ClipDirectionNormal(const String& name);   // "Superior" for any other

// -1 while nothing is cut. On its way to a preset the plane may stand between two.
int NearestClipDirection(const RendererClipState& clip);

}
