#pragma once

#include "foundation/Relaxed.h"
#include "platform/headset/TrackedDevices.h"

#include <memory>

namespace osmara {

class Controller3D;

// All that the wearer sees, and what belongs to no single widget of it.
class VRDocument : public std::enable_shared_from_this<VRDocument> {
public:
    static std::shared_ptr<VRDocument> Instance();

    void BuildScene();   // once, on the main thread, when the program's document is there

    // Input thread
    void EnsureController(int device);
    void NavigateToElement(int elementId);   // to its information; the same one twice navigates once
    std::array<std::shared_ptr<Controller3D>, MaxTrackedDevices> Controllers;

private:
    Relaxed<int> lastElementId{0};
};

}
