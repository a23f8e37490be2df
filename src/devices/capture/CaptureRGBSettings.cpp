// Saves where the captured video is drawn in the window, and the size in which it is captured. The next start restores
// both.

#include "devices/capture/CaptureRGB.h"

#include "foundation/FileReplacement.h"
#include "foundation/Log.h"
#include "foundation/Paths.h"

#include <tinyxml2.h>

namespace osmara {

static String SettingsPath()
{
    return BaseDirectory + "\\OverlaySettings.xml";
}

void CaptureRGB::SaveSettings()
{
    MutexLock guard(controlLock);
    RefreshCaptureInfo();
    const OverlayPlace place = overlay.Get();
    tinyxml2::XMLPrinter printer;
    printer.OpenElement("Settings");
    printer.PushAttribute("Left", place.left);
    printer.PushAttribute("Top", place.top);
    printer.PushAttribute("OutputWidth", place.width);
    printer.PushAttribute("OutputHeight", place.height);
    printer.PushAttribute("InputWidth", captureWidth.value);
    printer.PushAttribute("InputHeight", captureHeight.value);
    printer.CloseElement();
    if (!ReplaceFile(SettingsPath(), printer.CStr()))
        Log("The overlay's settings could not be saved: " + SettingsPath());
}

void CaptureRGB::LoadSettings()
{
    RefreshCaptureInfo();
    tinyxml2::XMLDocument document;
    const bool isWhole = document.LoadFile(NativePath(SettingsPath()).c_str()) == tinyxml2::XML_SUCCESS;
    const tinyxml2::XMLElement* const settings = document.FirstChildElement("Settings");
    if (!isWhole || !settings) {
        overlay.Set({0, 0, captureWidth.value, captureHeight.value});
        if (MakeRoomForDefaults(SettingsPath(), isWhole))
            SaveSettings();
        return;
    }
    overlay.Change([&](OverlayPlace& place) {
        settings->QueryAttribute("Left", &place.left);
        settings->QueryAttribute("Top", &place.top);
        settings->QueryAttribute("OutputWidth", &place.width);
        settings->QueryAttribute("OutputHeight", &place.height);
    });
    settings->QueryAttribute("InputWidth", &captureWidth.value);
    settings->QueryAttribute("InputHeight", &captureHeight.value);
    SetCaptureSize(captureWidth.value, captureHeight.value);
}

}
