// What GLDocument shows when the program starts, and in capture mode.

#include "devices/capture/CaptureBase.h"
#include "devices/capture/CaptureForm.h"
#include "devices/capture/CaptureModeForm.h"
#include "document/ApplicationState.h"
#include "document/EULAForm.h"
#include "document/GLDocument.h"
#include "foundation/Log.h"
#include "foundation/Thread.h"
#include "gl/view/DrawSettings.h"
#include "gui/BindWeak.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MakeForm.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "platform/Window.h"

#include <chrono>

namespace osmara {

// Called once, after the document was created. All other tools are created only when the user has accepted the
// agreement.
void GLDocument::CreateStandardForms()
{
    MainWindow::MakeMainContextCurrent();   // the forms and the frame grabber need OpenGL
    HeadControl::CreateStandardForms();
    StartCapture();
    MakeCaptureForms();
    ShowEula();
}

// The function of the frame grabber's thread. Calls CaptureBase::Grab every 10 ms, until StopServices sets `isEnding`.
static void GrabUntil(const std::atomic<bool>& isEnding)
{
    constexpr std::chrono::milliseconds interval(10);
    while (!isEnding) {
        std::this_thread::sleep_for(interval);
        if (const auto grabber = CaptureDevice.Get())
            grabber->Grab();
    }
}

// Starts the frame grabber, if there is one, with a thread that fetches its frames.
void GLDocument::StartCapture()
{
    Log("Testing CaptureRGB");
    CaptureDevice.Set(StartCaptureDevice());
    if (CaptureDevice.Get()) {
        Log("Using RGB-Pro");
        captureThread = StartThread([this] { GrabUntil(captureEnding); });   // StopServices waits for it
    } else {
        Log("No Capture Devices found");
    }
}

// Makes the forms "Overlay Settings", which shows the grabber's current values, and the one for capture mode.
void GLDocument::MakeCaptureForms()
{
    const auto settings = MakeForm(CaptureFormInstance, "CaptureForm", 0, 0, 250, 100);
    settings->SetTop(GuiHeight() - settings->Bottom());   // in the lower left corner
    AddChild(settings);

    const auto captureMode = MakeForm(CaptureModeFormInstance, "CaptureModeForm", 150, 150, 45, 20);
    Listen(captureMode->reverted, [this] { ResumeNormalMode(); });
    AddChild(captureMode);
}

static String LoadAgreement()
{
    constexpr int agreementResource = 135;                                  // the number of a text resource
    const String agreement = LoadTextResource(agreementResource).c_str();   // without the NUL at its end
    return agreement.RemoveAll("\r");
}

// Shows the licence agreement in the middle of the window. Called again when the size of the window has changed, to
// adapt the form and its lines. After the answer, CreateForms continues.
void GLDocument::ShowEula()
{
    const int width = 3 * GuiWidth() / 4, height = 3 * GuiHeight() / 4;
    const int left = GuiWidth() / 8, top = GuiHeight() / 8;
    auto page = EULAFormInstance.Get();
    if (!page)
        page = MakeForm(EULAFormInstance, "EULAForm", top, left, width, height);
    if (HasChild(page))
        page->SetBounds(top, left, width, height);
    else
        AddChild(page);
    page->ShowText(LoadAgreement(), BindWeak(this, &GLDocument::CreateForms));
}

// Hides all forms except the one with the button that ends capture mode, and turns off the 3D view.
static void HideAllButVideo(GLDocument& document)
{
    document.PushVisibility();   // remembers which forms are visible, for ResumeNormalMode
    Control::HideAllChildren(document);
    constexpr bool raise = true;
    if (const auto form = CaptureModeFormInstance.Get())
        form->Show(raise);
    if (document.GetBackgroundControl())
        DrawSettings()->Show3DView = false;   // also after capture mode, until the user turns it on
}

// Hides everything except the image of the frame grabber and the button that ends this mode. Any thread.
void GLDocument::EnterCaptureMode()
{
    Log("Entering Capture Mode");
    RunOnGuiThread("GLDocument::EnterCaptureMode", [self = SharedFromThisAs<GLDocument>()] { HideAllButVideo(*self); });
}

// Shows the forms again that EnterCaptureMode has hidden.
void GLDocument::ResumeNormalMode()
{
    Log("Resuming Normal Mode");
    RunOnGuiThread("GLDocument::ResumeNormalMode",
                   [self = shared_from_this()] { std::static_pointer_cast<GLDocument>(self)->PopVisibility(); });
}

}
