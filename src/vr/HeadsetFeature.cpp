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

// Adds the form "VR", which shows on the desktop what the wearer sees. It is only made if a headset is connected when
// the program starts.
static void AddHeadsetForm(FeatureTable& table)
{
    static constexpr int top = 175, left = 500, width = 500, height = 400;
    auto& form = table.forms[ToolForm::VRControl];
    form.make = [] {
        const bool isConnected = VRConnection.Get() != nullptr;
        return isConnected ? MakeForm(VRControlFormInstance, "VRControlForm", top, left, width, height) : nullptr;
    };
    form.onAttached = [] {   // called once the form is among the window's controls
        constexpr bool inFront = true;
        VRControlFormInstance.Get()->Show(inFront);
    };
}

// Lets the program find and use a headset. Call this before there are other threads, because SilenceLoader changes the
// process's environment.
void AddHeadset(FeatureTable& table)
{
    HeadsetRuntime::SilenceLoader();
    IsHeadsetAvailable = FindHeadset;
    MakeHeadsetConnection = [] { return std::make_shared<SteamVRWrapper>(); };
    AddHeadsetForm(table);
}

}
