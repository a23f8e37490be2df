#include "app/HeadsetOffer.h"

#include "devices/Headset.h"
#include "foundation/Log.h"
#include "foundation/Settings.h"
#include "gui/input/HotkeyManager.h"
#include "platform/Input.h"
#include "platform/MessageBox.h"

namespace osmara {

static void ConnectToHeadset()
{
    const std::shared_ptr<HeadsetConnection> headset = MakeHeadsetConnection();
    if (!headset->SetupContext()) {
        headset->Shutdown();
        return;
    }
    Log("// Successfully loaded OpenVR HMD!!!");
    VRConnection.Set(headset);
    Settings::StereoMode = Settings::HeadsetStereo;
    HotkeyManager::Get()->Register(Key::Home, false, false, false, [](HotkeyInfo&, unsigned) {
        if (const auto connection = VRConnection.Get())
            connection->ResetSeatedPose();
    });
}

bool OfferHeadset()
{
    if (!IsHeadsetAvailable())
        return true;
    enum { Yes, No, Cancel };
    std::optional<int> answer = No;
    if (!Settings::IgnoreVR && Settings::StereoMode != Settings::PassiveStereo)
        answer =
            ShowSystemMessageBox("VR/AR Support Found",
                                 "A VR/AR Headset has been plugged in and detected.  Would you like to run Osmara with "
                                 "VR/AR support enabled?",
                                 {"Yes", "No", "Cancel"});
    if (answer == Cancel)
        return false;
    if (answer == Yes) {
        Log("User Selected to run Osmara in VR mode");
        ConnectToHeadset();
    } else {
        Log("User Selected to run Osmara without VR mode");
    }
    return true;
}

}
