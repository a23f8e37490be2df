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

// If the file can't be written, the grabber keeps its settings until the end of the program.
void CaptureRGB::SaveSettings()
{
    MutexLock guard(controlLock);
    RefreshCaptureInfo();   // the grabber may not have accepted the requested size
    const VideoRectangle output = overlay.Get();
    tinyxml2::XMLPrinter xml;
    xml.OpenElement("Settings");
    xml.PushAttribute("Left", output.left);
    xml.PushAttribute("Top", output.top);
    xml.PushAttribute("OutputWidth", output.width);
    xml.PushAttribute("OutputHeight", output.height);
    xml.PushAttribute("InputWidth", captureWidth.value);
    xml.PushAttribute("InputHeight", captureHeight.value);
    xml.CloseElement();
    if (!ReplaceFile(SettingsPath(), xml.CStr()))
        Log("The overlay's settings could not be saved: " + SettingsPath());
}

// Without a usable file, the video is drawn in its own size, in the upper left corner of the window, and a new file is
// written. The caller holds controlLock.
void CaptureRGB::LoadSettings()
{
    RefreshCaptureInfo();
    tinyxml2::XMLDocument document;
    const bool isValidXml = document.LoadFile(NativePath(SettingsPath()).c_str()) == tinyxml2::XML_SUCCESS;
    const tinyxml2::XMLElement* const settings = document.FirstChildElement("Settings");
    if (!isValidXml || !settings) {
        overlay.Set({.left = 0, .top = 0, .width = captureWidth.value, .height = captureHeight.value});
        const bool isOfAnotherProgram = isValidXml;   // it can be read, but contains something else
        const bool mayWrite = MoveUnusableSettingsAside(SettingsPath(), isOfAnotherProgram);
        if (mayWrite)
            SaveSettings();
        return;
    }

    // Values that the file lacks stay as they are.
    overlay.Change([&](VideoRectangle& output) {
        settings->QueryAttribute("Left", &output.left);
        settings->QueryAttribute("Top", &output.top);
        settings->QueryAttribute("OutputWidth", &output.width);
        settings->QueryAttribute("OutputHeight", &output.height);
    });
    settings->QueryAttribute("InputWidth", &captureWidth.value);
    settings->QueryAttribute("InputHeight", &captureHeight.value);
    SetCaptureSize(captureWidth.value, captureHeight.value);
}

}
