#pragma once

#include "gl/mesh/ComplexObject.h"

namespace osmara {

// Simple shapes for handles, markers and paths. All of them count as closed meshes, even those with open ends. Some of
// the names are historical, and the comment says which shape it is.

// A disc that faces `toward`.
std::shared_ptr<ComplexObject> MakeDiscObject(const glm::dvec3& centre, const glm::dvec3& toward, double radius);

// A tube without ends.
std::shared_ptr<ComplexObject> MakeCylinderObject(const glm::dvec3& p0, const glm::dvec3& p1, double radius);

// Half a sphere, bulging towards `toward`.
std::shared_ptr<ComplexObject> MakeConeObject(const glm::dvec3& centre, const glm::dvec3& toward, double radius);

// A capsule: a tube with half a sphere on each end.
std::shared_ptr<ComplexObject> MakeArrowObject(const glm::dvec3& p0, const glm::dvec3& p1, double radius);

std::shared_ptr<ComplexObject> MakeSphereObject(const glm::dvec3& centre, float radius);

// A cross of three tubes along the axes.
std::shared_ptr<ComplexObject> MakePolylineObject(const glm::dvec3& centre, float halfLength, float radius);

}
