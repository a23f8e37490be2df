#pragma once

#include "gui/UseChildren.h"
#include "vr/kit/Interaction3D.h"
#include "vr/kit/Ray.h"

namespace osmara {

// The base of everything in the room. A widget lies in its own x-y plane around its origin and faces +z; lengths are
// metres. Children are drawn in their order, over their parent.
//
// Make every control with MakeControl3D. The main thread draws the tree, the input thread points at it and runs its
// handlers.
class Control3D : public UseChildren<Control3D>, public std::enable_shared_from_this<Control3D> {
public:
    static constexpr int NoDevice = -1;

    // The parent only tells where the control is, and must outlive it. One with a device goes where that goes.
    Control3D(Control3D* parent, const glm::mat4& transform, int deviceIndex);
    virtual ~Control3D() = default;
    Control3D(const Control3D&) = delete;
    Control3D& operator=(const Control3D&) = delete;

    // Called once, right after construction. Handlers are added here, with Listen; an override calls its base first.
    virtual void Connect();

    Relaxed<bool> hidden{false};   // with its children. The pointer finds it all the same
    virtual bool IsHidden() const { return hidden; }
    int GetDeviceIndex() const { return deviceIndex; }
    bool IsPoseValid() const { return place.Get().poseValid; }

    // The local matrix is transform times placement; the pose of a device stands for the placement.
    glm::mat4 GetLocalMatrix() const;
    glm::mat4 GetWorldMatrix() const;
    glm::vec4 GetForward() const;
    int SetMatrix(const glm::mat4& placement);   // returns the device, whose pose it can't replace
    void SetTransform(const glm::mat4& transform);
    void SetPosition(const glm::vec3& position);
    void SetPlace(const glm::mat4& transform,
                  const glm::mat4& placement);   // so that no frame sees one without the other

    // Main thread. The first settles what is shown where, so that both eyes see the same.
    void BeginFrame();
    void Draw(const glm::mat4& parentMatrix);

    // Input thread
    using Hits = std::vector<std::pair<float, std::shared_ptr<Control3D>>>;   // by distance along the ray
    virtual Hits HitTest(int device, const glm::mat4& parentMatrix, const Ray& ray);
    virtual void TriggerHapticPulse(int device);   // when the pointer comes
    virtual void OnHoverEnd(int /*device*/) {}

    bool IsHovered() const;

protected:
    virtual void OnFrame() {}   // once for both eyes, unless hidden
    virtual void DrawBackground(const glm::mat4& /*world*/) {}
    virtual void DrawSelf(const glm::mat4& /*world*/) {}
    virtual void DrawOverlay(const glm::mat4& /*world*/) {}   // after the children

    virtual void Follow(const TrackedDevice& device);   // its own, in every pass

    // Adds a handler that ends with this control, so that it may use `this`.
    template <class List, class Handler>
    void Listen(List Interaction3D::*list, int priority, Handler handler)
    {
        ((*Interaction3D::Instance()).*list).Add(priority, weak_from_this(), std::move(handler));
    }

private:
    Control3D* const parent;
    const int deviceIndex;

    struct Place {
        glm::mat4 transform, placement{1};
        bool poseValid = true;
    };
    Guarded<Place> place;
    std::optional<glm::mat4> shownAt;   // in this frame; the main thread's
};

template <class T, class... Arguments>
std::shared_ptr<T> MakeControl3D(Arguments&&... arguments)
{
    const std::shared_ptr<T> control = std::make_shared<T>(std::forward<Arguments>(arguments)...);
    control->Connect();
    return control;
}

glm::mat4 Translation(const glm::vec3& way);

// Its front then faces the seated wearer. Upright only where x or y is 0.
void PlaceFacingOrigin(const std::shared_ptr<Control3D>& control, const glm::vec3& position);

}
