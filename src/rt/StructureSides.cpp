#include "rt/StructureSides.h"

#include "structures/ElementGroup.h"
#include "structures/StructureKnowledge.h"
#include "template/BodyArea.h"
#include "template/StructurePlace.h"

#include <vtkCellArray.h>
#include <vtkCellArrayIterator.h>
#include <vtkPolyData.h>

#include <cmath>

namespace osmara {

// How much a closed surface encloses above the plane, where the plane is its lid: seen from a point of it, that adds
// nothing.
static double VolumeAbove(vtkPolyData& surface, const glm::dvec4& plane)
{
    const glm::dvec3 normal(plane), eye = -plane.w / glm::dot(normal, normal) * normal;
    double sixfold = 0;
    std::vector<glm::dvec3> corners, kept;   // as the eye sees them
    const auto polygon = vtk::TakeSmartPointer(surface.GetPolys()->NewIterator());
    for (polygon->GoToFirstCell(); !polygon->IsDoneWithTraversal(); polygon->GoToNextCell()) {
        vtkIdType count = 0;
        const vtkIdType* ids = nullptr;
        polygon->GetCurrentCell(count, ids);
        corners.resize(count);
        for (vtkIdType i = 0; i < count; ++i) {
            surface.GetPoint(ids[i], &corners[i].x);
            corners[i] -= eye;
        }
        kept.clear();
        for (size_t i = 0; i < corners.size(); ++i) {
            const glm::dvec3 &from = corners[i], &to = corners[(i + 1) % corners.size()];
            const double above = glm::dot(normal, from), next = glm::dot(normal, to);
            if (above >= 0)
                kept.push_back(from);
            if ((above >= 0) != (next >= 0))
                kept.push_back(glm::mix(from, to, above / (above - next)));
        }
        for (size_t i = 2; i < kept.size(); ++i)
            sixfold += glm::dot(kept[0], glm::cross(kept[i - 1], kept[i]));
    }
    return std::abs(sixfold) / 6;
}

OverlapInfo::Sides FindShownSides(const BodyArea& area, const Element& structure)
{
    const auto mesh = structure.GetReferenceObject();
    if (structure.showLeft == structure.showRight || !mesh || !mesh->IsClosed() ||
        !area.anatomicalStructures->GetElementById(structure.id))
        return OverlapInfo::Both;
    const auto knowledge = GetStructureKnowledge();
    if (const DiagEntry* const entry = knowledge->findEntry(structure.id); entry && !knowledge->namesSide(*entry))
        return OverlapInfo::Both;   // such as the heart, of which half is no organ
    return structure.showRight ? OverlapInfo::Left : OverlapInfo::Right;   // the flags go by the screen
}

String SideText(OverlapInfo::Sides sides)
{
    return sides == OverlapInfo::Left ? " (left)" : sides == OverlapInfo::Right ? " (right)" : "";
}

glm::dvec4 HalfOfTemplate(const BodyArea& area, OverlapInfo::Sides side)
{
    const glm::dvec4 midline = FindMidline(glm::dmat4(1), area.GetExtentMm());   // above it is the patient's left
    return side == OverlapInfo::Left ? midline : side == OverlapInfo::Right ? -midline : glm::dvec4(0);
}

double VolumeOfSides(const BodyArea& area, const Element& structure, OverlapInfo::Sides sides)
{
    const double whole = VolumeInScene(area, structure);
    if (sides == OverlapInfo::Both)
        return whole;
    const auto surface = structure.GetReferenceObject()->GetPolyData();
    return whole * VolumeAbove(*surface, HalfOfTemplate(area, sides)) / structure.GetVolume();
}

}
