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
    const VideoRectangle rectangle = overlay.Get();
    tinyxml2::XMLPrinter printer;
    printer.OpenElement("Settings");
    printer.PushAttribute("Left", rectangle.left);
    printer.PushAttribute("Top", rectangle.top);
    printer.PushAttribute("OutputWidth", rectangle.width);
    printer.PushAttribute("OutputHeight", rectangle.height);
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
        if (MoveUnusableSettingsAside(SettingsPath(), isWhole))
            SaveSettings();
        return;
    }
    overlay.Change([&](VideoRectangle& rectangle) {
        settings->QueryAttribute("Left", &rectangle.left);
        settings->QueryAttribute("Top", &rectangle.top);
        settings->QueryAttribute("OutputWidth", &rectangle.width);
        settings->QueryAttribute("OutputHeight", &rectangle.height);
    });
    settings->QueryAttribute("InputWidth", &captureWidth.value);
    settings->QueryAttribute("InputHeight", &captureHeight.value);
    SetCaptureSize(captureWidth.value, captureHeight.value);
}

}
