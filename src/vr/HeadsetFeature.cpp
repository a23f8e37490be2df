#include "vr/HeadsetFeature.h"

#include "document/Features.h"
#include "foundation/Log.h"
#include "gui/forms/MakeForm.h"
#include "vr/SteamVRWrapper.h"
#include "vr/VRControlForm.h"

namespace osmara {

static bool FindHeadset()
{
    std::string reason;
    const bool isPresent = HeadsetRuntime::IsHeadsetPresent(reason);
    if (!reason.empty())
        Log("No headset was found: " + reason);
    return isPresent;
}

void AddHeadset(FeatureTable& table)
{
    HeadsetRuntime::SilenceLoader();
    IsHeadsetAvailable = FindHeadset;
    MakeHeadsetConnection = [] { return std::make_shared<SteamVRWrapper>(); };

    table.forms[ToolForm::VRControl].make = [] {
        return VRConnection.Get() ? MakeForm(VRControlFormInstance, "VRControlForm", 175, 500, 500, 400) : nullptr;
    };
    table.forms[ToolForm::VRControl].attached = [] { VRControlFormInstance.Get()->Show(true); };
}

}
