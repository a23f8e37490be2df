#pragma once

#include "template/drawing/DrawMode.h"

namespace osmara {

// Takes away what of the strokes lies within the radius of the way between two points; the pieces become strokes.
void EraseAlong(std::vector<Stroke>& strokes, const glm::vec3& start, const glm::vec3& end, float radius);

}
