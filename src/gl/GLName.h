#pragma once

#include <utility>

namespace osmara {

enum class GLKind { Texture, Buffer, Program, Shader, Framebuffer, VertexArray, Query };

// The name of one OpenGL object, deleted when its owner dies. That may happen on any thread: the name then waits until
// a thread that may delete it comes by (see the functions below). Making one needs a current context.
template <GLKind kind>
class GLName {
public:
    GLName() = default;
    explicit GLName(unsigned newName) { Reset(newName); }
    GLName(GLName&& other) noexcept : name(std::exchange(other.name, 0)), thread(other.thread) {}
    GLName& operator=(GLName&& other) noexcept
    {
        if (this != &other) {
            Reset();
            name = std::exchange(other.name, 0);
            thread = other.thread;
        }
        return *this;
    }
    ~GLName() { Reset(); }

    operator unsigned() const { return name; }   // 0 for none
    void Create();                      // a new object in place of the old one; not for shaders, which have a type
    void Reset(unsigned newName = 0);   // takes over a name that OpenGL gave out on this thread

private:
    unsigned name = 0;
    int thread = 0;
};

using TextureName = GLName<GLKind::Texture>;
using BufferName = GLName<GLKind::Buffer>;
using ProgramName = GLName<GLKind::Program>;
using ShaderName = GLName<GLKind::Shader>;
using FramebufferName = GLName<GLKind::Framebuffer>;
using VertexArrayName = GLName<GLKind::VertexArray>;
using QueryName = GLName<GLKind::Query>;

// Textures, buffers, programs and shaders are shared between the contexts; framebuffers, vertex arrays and queries
// exist only in the one that made them, where the same number may mean another object elsewhere.
void DeleteReleasedNames();           // the main thread, once a frame: the shared ones, and its own of the others
void DeleteReleasedNamesOfThread();   // another thread with a context, after each task: only its own

}
