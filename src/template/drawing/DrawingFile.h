#pragma once

#include "foundation/String.h"
#include "template/drawing/DrawMode.h"

#include <optional>

namespace osmara {

bool WriteDrawing(const String& path, const std::vector<Stroke>& strokes, int bodyArea);

// The strokes of a ".draw" file of any age, as they were stored. Nothing when the file is none.
// Old files hold fractions of the template, whose grid and voxel size turn them into millimetres.
std::optional<std::vector<Stroke>> ReadDrawing(const String& path, const glm::uvec3& gridSize,
                                               const glm::dvec3& voxelSizeMm);

// The body area that a ".draw" file was drawn in. 0 when it doesn't tell: older ones don't.
int ReadBodyArea(const String& path);

}
