#include "gl/MeshCut.h"

#include "gl/TriangleList.h"

#include <vtkCellArray.h>
#include <vtkFloatArray.h>
#include <vtkNew.h>
#include <vtkPoints.h>
#include <vtkPolyData.h>

#include <algorithm>
#include <map>
#include <vector>

namespace osmara {

namespace {

// Gathers the lines of a cut. Triangles that share an edge share the point in which the plane crosses it, which makes
// the lines one outline.
class CutLines {
public:
    CutLines(vtkPoints* corners, const std::vector<double>& distances) : corners(corners), distances(distances) {}

    void AddTriangle(const int* ids)
    {
        vtkIdType ends[2];
        int found = 0;
        for (int i = 0; i < 3; ++i) {
            const int a = ids[i], b = ids[(i + 1) % 3];
            if ((distances[a] >= 0) != (distances[b] >= 0))
                ends[found++] = CrossingOf(std::min(a, b), std::max(a, b));
        }
        if (found == 2 && ends[0] != ends[1])
            lines->InsertNextCell(2, ends);
    }

    vtkSmartPointer<vtkPolyData> Take()
    {
        if (lines->GetNumberOfCells() == 0)
            return nullptr;
        const auto cut = vtkSmartPointer<vtkPolyData>::New();
        cut->SetPoints(points);
        cut->SetLines(lines);
        return cut;
    }

private:
    vtkIdType CrossingOf(int a, int b)
    {
        // A corner that lies on the plane is the crossing of all its edges.
        const int onPlane = distances[a] == 0 ? a : distances[b] == 0 ? b : -1;
        const auto [entry, isNew] = crossings.try_emplace(onPlane < 0 ? std::pair(a, b) : std::pair(onPlane, onPlane));
        if (isNew) {
            double from[3], to[3], position[3];
            corners->GetPoint(a, from);
            corners->GetPoint(b, to);
            const double t = distances[a] / (distances[a] - distances[b]);
            for (int axis = 0; axis < 3; ++axis)
                position[axis] = from[axis] + t * (to[axis] - from[axis]);
            entry->second = points->InsertNextPoint(position);
        }
        return entry->second;
    }

    vtkPoints* corners;
    const std::vector<double>& distances;
    std::map<std::pair<int, int>, vtkIdType> crossings;
    vtkNew<vtkPoints> points;
    vtkNew<vtkCellArray> lines;
};

}

vtkSmartPointer<vtkPolyData> CutPolyData(vtkPolyData* polyData, const glm::dmat4& matrix, const CuttingPlane& plane)
{
    if (!polyData || polyData->GetNumberOfPoints() == 0 || polyData->GetNumberOfPolys() == 0)
        return nullptr;

    // Rather than placing every point, take the plane back into the mesh's own space.
    const glm::dvec3 placedNormal(plane.normal);
    const glm::dvec3 normal = glm::transpose(glm::dmat3(matrix)) * placedNormal;
    const double offset = glm::dot(placedNormal, glm::dvec3(matrix[3]) - glm::dvec3(plane.point));

    std::vector<double> distances(static_cast<size_t>(polyData->GetNumberOfPoints()));
    if (auto* floats = vtkFloatArray::SafeDownCast(polyData->GetPoints()->GetData())) {
        const float* point = floats->GetPointer(0);
        for (double& distance : distances) {
            distance = normal.x * point[0] + normal.y * point[1] + normal.z * point[2] + offset;
            point += 3;
        }
    } else {
        for (size_t i = 0; i < distances.size(); ++i) {
            glm::dvec3 point;
            polyData->GetPoint(static_cast<vtkIdType>(i), &point[0]);
            distances[i] = glm::dot(normal, point) + offset;
        }
    }

    CutLines cut(polyData->GetPoints(), distances);
    const TriangleList triangles(polyData->GetPolys());
    for (size_t i = 0; i < triangles.Count(); ++i) {
        const int* ids = triangles[i];
        const int above = (distances[ids[0]] >= 0) + (distances[ids[1]] >= 0) + (distances[ids[2]] >= 0);
        if (above % 3 != 0)
            cut.AddTriangle(ids);
    }
    return cut.Take();
}

}
