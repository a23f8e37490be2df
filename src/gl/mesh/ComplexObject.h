#pragma once

#include "foundation/Color.h"
#include "foundation/Mutex.h"
#include "foundation/String.h"
#include "gl/mesh/CuttingPlane.h"
#include "gl/mesh/SimpleObject.h"

#include <boost/noncopyable.hpp>
#include <glm/glm.hpp>
#include <optional>
#include <vtkBoundingBox.h>
#include <vtkSmartPointer.h>

#include <map>
#include <memory>
#include <vector>

class vtkAbstractTransform;
class vtkImageData;
class vtkPolyData;

namespace osmara {

class MeshGeometry;
struct MeshEdge;

// The mesh of every structure, tool and marker: polygons that can be drawn in one colour, cut by a plane, and asked
// what lies inside, how far it is and where a ray hits. Made once and never changed; Clear empties it for good.
// Points are in the mesh's own space (millimetres for anatomy), and distances here are squared.
//
// Any thread may build, ask and drop meshes. Drawing belongs to the main thread.
class ComplexObject : private boost::noncopyable {
public:
    // closed says that the surface encloses a volume: true is believed, false is looked into.
    ComplexObject(vtkPolyData* polyData, bool closed);

    // The surface around all voxels of at least isoValue. Image and transform may be null.
    ComplexObject(vtkImageData* image, double isoValue, vtkAbstractTransform* transform);

    // The text that Serialize writes: the contents of a legacy VTK file, ASCII or binary.
    explicit ComplexObject(const String& text);

    String Serialize(bool binary) const;

    // A moved copy, or none of a mesh without polygons.
    std::shared_ptr<ComplexObject> Transformed(const glm::dmat4& matrix) const;

    void Clear();

    // What the mesh is

    bool HasGeometry() const;
    bool IsClosed() const;
    double GetSurfaceArea() const;
    double GetVolume() const;
    vtkBoundingBox GetBounds() const;

    // The points and polygons in a poly data of the caller's own, fit to be fed to filters, or null for an empty
    // mesh. It shares the mesh's arrays: make a deep copy before changing them.
    vtkSmartPointer<vtkPolyData> GetPolyData() const;

    // x, y, z of all points as they lie in memory, valid as long as the mesh is not cleared.
    vtkIdType GetNumberOfPoints() const;
    const float* GetPointData() const;
    size_t GetPointDataSize() const;

    // The mesh's edges are made when first needed, or here ahead of time. They outlive Clear.
    void BuildEdges();
    bool HasEdges() const;
    void BuildLocator() const;   // likewise what finds nearest points and hits

    // Questions

    bool IsInside(const glm::dvec3& point) const;

    // The closest point on the surface, or the point itself when it lies inside a closed mesh. Without an answer all
    // coordinates are the largest float; without any geometry distance2 is left alone as well.
    glm::dvec3 FindClosestPoint(const glm::dvec3& point, double& distance2) const;
    // The same for the mesh as the matrix places it, which may stretch. Both points are in the space that it leads to.
    std::optional<glm::dvec3> FindClosestPlacedPoint(const glm::dvec3& point, const glm::dmat4& matrix) const;

    // For a closed mesh only the inside counts, whatever the distance.
    bool IsWithin(const glm::dvec3& point, double maxDistance2) const;

    // The first hit on the way from p1 (t = 0) to p2 (t = 1).
    bool IntersectLine(const glm::dvec3& p1, const glm::dvec3& p2, glm::dvec3& hitPoint, double& t) const;

    bool Intersects(const std::shared_ptr<ComplexObject>& other) const;

    // On which sides of the plane the other mesh touches this one.
    struct Sides {
        bool negative = false, positive = false;
    };
    Sides IntersectionSides(const std::shared_ptr<ComplexObject>& other, const DividingPlane& plane) const;

    // Whether the placed bounding box reaches the plane: a quick test that spares most cuts.
    bool CrossesPlane(const glm::dmat4& matrix, const CuttingPlane& plane) const;

    // A copy of the image in which all voxels outside the placed mesh are 0, or null when the mesh is not closed.
    vtkSmartPointer<vtkImageData> ToImageStencil(vtkImageData* image, const glm::dmat4& matrix) const;

    // Drawing, between BeginPrimitiveRestart and EndPrimitiveRestart

    void Draw(const Color& colour);
    void DrawTriangles() const;
    void CreateBuffers();

    // The outline in which the plane cuts the placed mesh, kept under the name until matrix or plane change.
    void UpdateSection(const String& name, const glm::dmat4& matrix, const CuttingPlane& plane);
    void DrawSection(const String& name, const Color& colour, const glm::dmat4& matrix, const CuttingPlane& plane);

private:
    // A cut that was drawn last under its name.
    struct Section {
        glm::dmat4 matrix{1};
        CuttingPlane plane;
        SimpleObject outline{GL_LINE_STRIP};
        bool isEmpty = true;   // the plane misses the mesh
    };
    using Edges = std::vector<MeshEdge>;

    std::shared_ptr<const MeshGeometry> Geometry() const;
    std::shared_ptr<const Edges> GetEdges() const;

    mutable Mutex lock;   // guards everything below, each time for a moment only
    std::shared_ptr<const MeshGeometry> geometry;
    mutable std::shared_ptr<const Edges> edges;
    SimpleObject surface;
    std::map<String, Section> sections;
};

std::shared_ptr<ComplexObject> MakeComplexObjectFromText(const String& text);

// Bracket a run of mesh draws: polygons and outlines are parted by the index 0xFFFFFFFF.
void BeginPrimitiveRestart();
void EndPrimitiveRestart();

}
