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

// Calls `visit` with the name and the value of each attribute in the file. Saving and loading both use this, so they
// always use the same names.
template <class Visit>
static void VisitAttributes(VideoRectangle& output, uint32_t& inputWidth, uint32_t& inputHeight, Visit visit)
{
    visit("Left", output.left);
    visit("Top", output.top);
    visit("OutputWidth", output.width);
    visit("OutputHeight", output.height);
    visit("InputWidth", inputWidth);
    visit("InputHeight", inputHeight);
}

// If the file can't be written, the grabber keeps its settings until the end of the program.
void CaptureRGB::SaveSettings()
{
    MutexLock guard(controlLock);
    RefreshCaptureInfo();   // the grabber may not have accepted the requested size
    VideoRectangle output = overlay.Get();
    tinyxml2::XMLPrinter xml;
    xml.OpenElement("Settings");
    VisitAttributes(output, captureWidth.value, captureHeight.value,
                    [&](const char* name, auto value) { xml.PushAttribute(name, value); });
    xml.CloseElement();
    if (!ReplaceFile(SettingsPath(), xml.CStr()))
        Log("The overlay's settings could not be saved: " + SettingsPath());
}

// Values that the file lacks stay as they are.
void CaptureRGB::ApplySettings(const tinyxml2::XMLElement& settings)
{
    VideoRectangle output = overlay.Get();
    VisitAttributes(output, captureWidth.value, captureHeight.value,
                    [&](const char* name, auto& value) { settings.QueryAttribute(name, &value); });
    overlay.Set(output);
    SetCaptureSize(captureWidth.value, captureHeight.value);
}

// Reads the file and applies it. Without a usable file, the video is drawn in its own size, in the upper left corner of
// the window, and a new file is written. The caller holds controlLock.
void CaptureRGB::LoadSettings()
{
    RefreshCaptureInfo();
    tinyxml2::XMLDocument document;
    const bool isValidXml = document.LoadFile(NativePath(SettingsPath()).c_str()) == tinyxml2::XML_SUCCESS;
    const tinyxml2::XMLElement* const settings = document.FirstChildElement("Settings");
    if (isValidXml && settings) {
        ApplySettings(*settings);
        return;
    }

    overlay.Set({.left = 0, .top = 0, .width = captureWidth.value, .height = captureHeight.value});
    const bool isFileOfAnotherProgram = isValidXml;   // it can be read, but contains something else
    // Renames an unusable file, so that a new one can take its place. A file of another program must stay.
    const bool mayWrite = MoveUnusableSettingsAside(SettingsPath(), isFileOfAnotherProgram);
    if (mayWrite)
        SaveSettings();
}

}
