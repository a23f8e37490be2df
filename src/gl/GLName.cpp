#include "gl/GLName.h"

#include "gl/shaders/CurrentProgram.h"
#include "platform/Threads.h"

#include <GL/glew.h>

#include <algorithm>
#include <mutex>
#include <vector>

namespace osmara {
namespace {

// An OpenGL object whose owner was destroyed.
struct UnownedObject {
    GLKind kind;
    unsigned name;
    int creatingThread;
};

struct DeletionQueue {
    std::mutex lock;   // guards objects
    std::vector<UnownedObject> objects;
};

// Never destroyed: owners in static variables may still add objects at the very end of the program.
DeletionQueue& GetDeletionQueue()
{
    static auto* const queue = new DeletionQueue;
    return *queue;
}

bool IsSharedByContexts(GLKind kind)
{
    return kind == GLKind::Texture || kind == GLKind::Buffer || kind == GLKind::Program || kind == GLKind::Shader;
}

void DeleteObject(const UnownedObject& object)
{
    const unsigned name = object.name;
    switch (object.kind) {
    case GLKind::Texture:
        glDeleteTextures(1, &name);
        break;
    case GLKind::Buffer:
        glDeleteBuffers(1, &name);
        break;
    case GLKind::Shader:
        glDeleteShader(name);
        break;
    case GLKind::Framebuffer:
        glDeleteFramebuffers(1, &name);
        break;
    case GLKind::VertexArray:
        glDeleteVertexArrays(1, &name);
        break;
    case GLKind::Query:
        glDeleteQueries(1, &name);
        break;
    case GLKind::Program:
        if (CurrentProgram == name)   // OpenGL would keep the program as long as it is in use
            UseProgram(0);
        glDeleteProgram(name);
        break;
    }
}

enum class SharedObjects { Keep, Delete };

// Deletes the queued objects that exist only in this thread's context and, if wanted, those that all contexts share.
void DeleteQueuedObjects(SharedObjects sharedObjects)
{
    const int thisThread = ThreadNumber();
    const auto staysQueued = [&](const UnownedObject& object) {
        if (IsSharedByContexts(object.kind))
            return sharedObjects == SharedObjects::Keep;
        return object.creatingThread != thisThread;
    };

    std::vector<UnownedObject> deletable;
    {
        DeletionQueue& queue = GetDeletionQueue();
        const std::lock_guard guard(queue.lock);
        const auto firstDeletable = std::partition(queue.objects.begin(), queue.objects.end(), staysQueued);
        deletable.assign(firstDeletable, queue.objects.end());
        queue.objects.erase(firstDeletable, queue.objects.end());
    }
    for (const UnownedObject& object : deletable)
        DeleteObject(object);
}

}

// Creates an OpenGL object in the current context, and takes ownership of it. Not for shaders, which need a type.
template <GLKind kind>
void GLName<kind>::Create()
{
    unsigned created = 0;
    if constexpr (kind == GLKind::Texture)
        glGenTextures(1, &created);
    else if constexpr (kind == GLKind::Buffer)
        glCreateBuffers(1, &created);
    else if constexpr (kind == GLKind::Program)
        created = glCreateProgram();
    else if constexpr (kind == GLKind::Framebuffer)
        glCreateFramebuffers(1, &created);
    else if constexpr (kind == GLKind::VertexArray)
        glCreateVertexArrays(1, &created);
    else if constexpr (kind == GLKind::Query)
        glGenQueries(1, &created);
    Reset(created);
}

// Queues the previous object for deletion instead of deleting it, because this thread may have no OpenGL context.
template <GLKind kind>
void GLName<kind>::Reset(unsigned newName)
{
    if (name) {
        DeletionQueue& queue = GetDeletionQueue();
        const std::lock_guard guard(queue.lock);
        queue.objects.push_back({kind, name, creatingThread});
    }
    name = newName;
    creatingThread = newName ? ThreadNumber() : 0;
}

template class GLName<GLKind::Texture>;
template class GLName<GLKind::Buffer>;
template class GLName<GLKind::Program>;
template class GLName<GLKind::Shader>;
template class GLName<GLKind::Framebuffer>;
template class GLName<GLKind::VertexArray>;
template class GLName<GLKind::Query>;

void DeleteReleasedGLObjects()
{
    DeleteQueuedObjects(SharedObjects::Delete);
}
void DeleteReleasedGLObjectsOfThread()
{
    DeleteQueuedObjects(SharedObjects::Keep);
}

}
