#pragma once

#include "foundation/Color.h"
#include "foundation/Mutex.h"
#include "foundation/Relaxed.h"
#include "foundation/String.h"

#include <glm/vec3.hpp>
#include <glm/vec4.hpp>
#include <vector>

namespace osmara {

struct DrawPoint {
    glm::dvec4 color{1};     // 0..1
    glm::vec3 location{0};   // template millimetres
    float size = 0;          // line width in pixels
};
using Stroke = std::vector<DrawPoint>;

// Free-hand strokes on the template: the user's drawing, or the outline of a region of interest. The mouse thread adds
// points, the main thread draws them and the OpenGL worker reads and writes files, all at once.
class DrawMode {
public:
    DrawMode() = default;
    DrawMode(const DrawMode& other);
    DrawMode& operator=(const DrawMode& other);
    virtual ~DrawMode() = default;

    // Extends the last stroke; a wide gap to its last point is filled.
    void AddPoint(const glm::vec3& location, const Color& color, float size);
    void EndStroke();
    void Erase(const glm::vec3& location);   // what lies within eraseRadius; strokes fall apart there
    void Clear();
    void Append(const DrawMode& other);

    bool IsEmpty() const;
    std::vector<Stroke> Strokes() const;                   // the last one is open, and usually empty
    std::vector<glm::dvec3> GetLastStrokePoints() const;   // without points that repeat the one before

    // With the current matrices and, when there is one, the current shader.
    void Draw(bool showEraser, const glm::dvec3& eraserCentre) const;

    // Both return whether it worked; a failed Save leaves an older file whole, a failed Load the drawing as it is.
    // Load adds to the strokes. Old files hold fractions of the template: these need its grid and voxel size.
    bool Save(const String& path) const;
    bool Load(const String& path, const glm::uvec3& gridSize, const glm::dvec3& voxelSizeMm);

    Relaxed<Color> currentColor{Color::Yellow};   // for new points
    Relaxed<float> eraseRadius{3};                // millimetres
    int GetVersion() const { return version; }    // another one after each change of the strokes

private:
    mutable Mutex lock;   // guards the strokes
    std::vector<Stroke> strokes;
    Relaxed<int> version{0};
};

}
