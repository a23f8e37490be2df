#pragma once

#include "gl/GLName.h"

#include <GL/glew.h>
#include <boost/noncopyable.hpp>

#include <memory>

namespace osmara {

// Something that is drawn from buffers of its own.
class SimpleObject : private boost::noncopyable, public std::enable_shared_from_this<SimpleObject> {
public:
    virtual ~SimpleObject() = default;

    VertexArrayName vertexArray;
    BufferName vertexBuffer, secondBuffer, indexBuffer;
    GLenum mode = GL_TRIANGLES;
    GLsizei count = 0;
};

}
