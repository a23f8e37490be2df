#include "gl/textures/FrameBufferObject.h"

#include "foundation/Log.h"

namespace osmara {
namespace {

// Returns an empty pointer if OpenGL can't draw into the target.
std::weak_ptr<FrameBufferObject> IfComplete(const std::shared_ptr<FrameBufferObject>& object)
{
    return object && object->IsComplete() ? object : nullptr;
}

bool HasProperties(const FrameBufferObject& object, int count, int width, int height, unsigned target)
{
    return object.Count() == count && object.Width() == width && object.Height() == height && object.Target() == target;
}

}

// Returns the offscreen target with that name. If there is none, or if it has other properties, makes a new one.
// `count` is the number of layers, and `target` the type of their textures, such as GL_TEXTURE_2D.
std::weak_ptr<FrameBufferObject> FBORegistry::Get(const String& name, int count, int width, int height, unsigned target)
{
    const MutexLock guard(lock);
    const auto entry = objects.find(name);
    const bool isNameKnown = entry != objects.end();
    const auto existing = isNameKnown ? entry->second : nullptr;   // null, too, if Find has added an empty entry
    if (existing && HasProperties(*existing, count, width, height, target))
        return IfComplete(existing);

    Log((isNameKnown ? "Recreating New FBO: " : "Creating New FBO: ") + name + " C=" + String(count) +
        " W=" + String(width) + " H=" + String(height) + " Type=" + String(target));
    const std::weak_ptr<FrameBufferObject> created = Create(name, count, width, height, target);
    Log("Created FBO");
    return created;
}

// Replaces the target with that name. The old one is deleted once no caller draws into it any more.
std::weak_ptr<FrameBufferObject> FBORegistry::Create(const String& name, int count, int width, int height,
                                                     unsigned target)
{
    const auto object = std::make_shared<FrameBufferObject>();
    object->CreateBuffers(count, width, height, target);
    object->name = name;
    const MutexLock guard(lock);   // Get may hold it already, which a Mutex allows on the same thread
    objects[name] = object;
    return IfComplete(object);
}

std::weak_ptr<FrameBufferObject> FBORegistry::Find(const String& name)
{
    const MutexLock guard(lock);
    return IfComplete(objects[name]);   // adds an empty entry if the name is unknown
}

std::vector<String> FBORegistry::Names()
{
    const MutexLock guard(lock);
    std::vector<String> names;
    for (const auto& [name, object] : objects)
        names.push_back(name);
    return names;
}

void FBORegistry::Clear()
{
    const MutexLock guard(lock);
    objects.clear();
}

std::weak_ptr<FrameBufferObject> FindFrameBufferObject(const String& name)
{
    return FrameBufferObjects.Find(name);
}

}
