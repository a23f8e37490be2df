#pragma once

#include "volume/filters/FilterPass.h"

#include <array>

namespace osmara::Diffusion {

// How much flows across a difference: all but the first let little pass where it is much greater than kappa.
enum Function { Isotropic = 1, Exponential, Quadratic, Charbonnier, TukeyBiweight, HuberMinMax };
inline constexpr std::array FunctionNames{"Isotropic",   "Exponential",   "Quadratic",
                                          "Charbonnier", "TukeyBiweight", "HuberMinMax"};

// Smooths a grey volume (GL_R32F) and keeps its edges; lambda is the length of a step. False for an unknown function
// and for 0 iterations; fewer give a copy. The output joins the scene only when it is finished: see FilterPass.h.
bool Diffuse(const FilterVolume& input, const FilterVolume& output, int function, int iterations, float lambda,
             float kappa);

}
