#pragma once

#include "AreaModel.h"

#include <string>

namespace osmara::content {

// Writes a PNG with a slice along each axis and the structures' cuts over it. `place` tells where, from 0 to 1.
bool WritePreview(const AreaModel& model, const std::string& path, const glm::dvec3& place);

// A small one of an axial slice through one structure, with its outline.
bool WriteStructurePicture(const AreaModel& model, const Mesh& mesh, const std::string& path);

}
