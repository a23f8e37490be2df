#include "vr/HeadsetFeature.h"

#include "document/Features.h"
#include "foundation/Log.h"
#include "gui/forms/MakeForm.h"
#include "vr/SteamVRWrapper.h"
#include "vr/VRControlForm.h"

namespace osmara {

static bool FindHeadset()
{
    std::string reason;   // stays empty if no runtime is installed, as on most computers
    const bool isPresent = HeadsetRuntime::IsHeadsetPresent(reason);
    if (!reason.empty())
        Log("No headset was found: " + reason);
    return isPresent;
}

// The form "VR" only exists while a headset is connected. Call this before there are other threads, because of
// SilenceLoader.
void AddHeadset(FeatureTable& table)
{
    HeadsetRuntime::SilenceLoader();
    IsHeadsetAvailable = FindHeadset;
    MakeHeadsetConnection = [] { return std::make_shared<SteamVRWrapper>(); };

    static constexpr int top = 175, left = 500, width = 500, height = 400;
    auto& form = table.forms[ToolForm::VRControl];
    form.make = [] {
        return VRConnection.Get() ? MakeForm(VRControlFormInstance, "VRControlForm", top, left, width, height)
                                  : nullptr;
    };
    form.attached = [] {
        constexpr bool inFront = true;
        VRControlFormInstance.Get()->Show(inFront);
    };
}

}
