#pragma once

#include <utility>

namespace osmara {

enum class GLKind { Texture, Buffer, Program, Shader, Framebuffer, VertexArray, Query };

// Owns one OpenGL object by its name. Any thread may destroy the owner: this only queues the name, and one of the
// functions below deletes the object later. Creating an object needs a current context.
template <GLKind kind>
class GLName {
public:
    GLName() = default;
    explicit GLName(unsigned newName) { Reset(newName); }
    GLName(GLName&& other) noexcept : name(std::exchange(other.name, 0)), creatingThread(other.creatingThread) {}
    GLName& operator=(GLName&& other) noexcept
    {
        if (this != &other) {
            Reset();   // queues the previous object for deletion
            name = std::exchange(other.name, 0);
            creatingThread = other.creatingThread;
        }
        return *this;
    }
    ~GLName() { Reset(); }

    operator unsigned() const { return name; }   // 0 for none
    void Create();                               // replaces the object by a new one; not for shaders, which need a type
    void Reset(unsigned newName = 0);            // takes ownership of a name that was created on this thread

private:
    unsigned name = 0;
    int creatingThread = 0;
};

using TextureName = GLName<GLKind::Texture>;
using BufferName = GLName<GLKind::Buffer>;
using ProgramName = GLName<GLKind::Program>;
using ShaderName = GLName<GLKind::Shader>;
using FramebufferName = GLName<GLKind::Framebuffer>;
using VertexArrayName = GLName<GLKind::VertexArray>;
using QueryName = GLName<GLKind::Query>;

// These functions delete the objects whose owners were destroyed. The main thread calls DeleteReleasedGLObjects in
// every frame. Each other thread with a context calls DeleteReleasedGLObjectsOfThread after each task.
//
// Textures, buffers, programs and shaders are shared between all contexts, and only the main thread deletes them.
// Framebuffers, vertex arrays and queries exist in a single context, so the thread that created them deletes them.
void DeleteReleasedGLObjects();
void DeleteReleasedGLObjectsOfThread();

}
