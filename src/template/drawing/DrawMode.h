#pragma once

#include "foundation/Color.h"
#include "foundation/Mutex.h"
#include "foundation/Relaxed.h"
#include "foundation/String.h"

#include <glm/mat4x4.hpp>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>

#include <functional>
#include <optional>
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

    // Where the button goes down. The first event of a drag comes from a place further on, which is told by one of the
    // next two: the line, or the way of the eraser, then leads there from here.
    void BeginStroke(const glm::vec3& location);
    void AddPoint(const glm::vec3& location, const Color& color, float size);   // fills a wide gap to the last one
    void EraseTo(const glm::vec3& location);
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
    bool Save(const String& path, int bodyArea) const;
    bool Load(const String& path, const glm::uvec3& gridSize, const glm::dvec3& voxelSizeMm);

    Relaxed<Color> currentColor{Color::Yellow};   // for new points
    Relaxed<float> eraseRadius{3};                // millimetres
    int GetVersion() const { return version; }    // another one after each change of the strokes
    void NoteSaved(int savedVersion) { saved = savedVersion; }
    bool IsUnsaved() const { return saved != version && !IsEmpty(); }   // there are strokes that no file holds

private:
    mutable Mutex lock;   // guards these two
    std::vector<Stroke> strokes;
    std::optional<glm::vec3> hand;   // where it was last, unless the last stroke tells that
    Relaxed<int> version{0}, saved{0};
};

}
