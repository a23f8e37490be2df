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

static glm::vec4 ColourOf(ControllerRole role)
{
    switch (role) {
    case ControllerRole::LeftHand:
        return {0.4, 1, 0.4, 1};
    case ControllerRole::RightHand:
        return {1, 0.4, 0.4, 1};
    default:
        return {0.5, 0.5, 0.5, 1};
    }
}

void VRDocument::EnsureController(int device)
{
    std::shared_ptr<Controller3D>& controller = Controllers[device];
    if (!controller && GetTrackedDeviceClass(device) != DeviceClass::None) {
        controller = MakeControl3D<Controller3D>(device);
        PrimaryControl3D::Instance()->AddChild(controller);
    }
    if (controller)
        controller->colour.Set(ColourOf(GetControllerRole(device)));
}

void VRDocument::NavigateToElement(int elementId)
{
    const auto document = Document.Get();
    if (!document || elementId == lastElementId)
        return;
    lastElementId = elementId;
    document->FetchPage(elementId);   // NavigateToUID would do nothing if the desktop shows this page already
}

}
