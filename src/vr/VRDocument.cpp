#include "vr/VRDocument.h"

#include "document/GLDocument.h"
#include "foundation/SharedInstance.h"
#include "vr/kit/Controller3D.h"
#include "vr/kit/PrimaryControl3D.h"

namespace osmara {

std::shared_ptr<VRDocument> VRDocument::Instance()
{
    return SharedInstance<VRDocument>();
}

// The rays are green for the left hand and red for the right one.
static glm::vec4 RayColour(ControllerRole role)
{
    switch (role) {
    case ControllerRole::LeftHand:
        return {0.4, 1, 0.4, 1};
    case ControllerRole::RightHand:
        return {1, 0.4, 0.4, 1};
    case ControllerRole::None:
        break;
    }
    return {0.5, 0.5, 0.5, 1};
}

// Adds the device to the room at the first call, and colours its ray by the hand that holds it. Input thread.
void VRDocument::EnsureController(int device)
{
    std::shared_ptr<Controller3D>& controller = Controllers[device];
    const bool isNew = !controller && GetTrackedDeviceClass(device) != DeviceClass::None;
    if (isNew) {
        controller = MakeControl3D<Controller3D>(device);
        PrimaryControl3D::Instance()->AddChild(controller);
    }
    if (controller)
        controller->colour.Set(RayColour(GetControllerRole(device)));
}

// Shows the structure's page. Does nothing if that was the last page that was opened: while the wearer points at a
// structure, this is called in every input pass.
void VRDocument::NavigateToElement(int elementId)
{
    const auto document = Document.Get();
    const bool isOpen = elementId == lastElementId;
    if (!document || isOpen)
        return;
    lastElementId = elementId;
    document->FetchPage(elementId);   // NavigateToUID would do nothing if the desktop shows this page already
}

}
