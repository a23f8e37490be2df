#pragma once

#include "gl/GLName.h"

#include <GL/glew.h>

#include <span>

namespace osmara {

// Triangles or lines in buffers of their own. Fill and Draw need the context that made them.
class SimpleObject {
public:
    static constexpr GLuint RestartIndex = 0xFFFFFFFF;   // parts one polygon or outline from the next

    explicit SimpleObject(GLenum mode = GL_TRIANGLES) : mode(mode) {}

    // Three floats a point, and a normal for each or none.
    void Fill(std::span<const float> points, std::span<const float> normals, std::span<const GLuint> indices);
    void Draw() const;   // nothing before it was filled

    bool IsFilled() const { return vertexArray != 0; }

private:
    VertexArrayName vertexArray;
    BufferName vertexBuffer, normalBuffer, indexBuffer;
    GLenum mode;
    GLsizei count = 0;
};

}
