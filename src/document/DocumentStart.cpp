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
    MainWindow::MakeMainContextCurrent();
    HeadControl::CreateStandardForms();
    StartCapture();
    ShowEula();
}

static void GrabUntil(const std::atomic<bool>& isEnding)
{
    constexpr std::chrono::milliseconds interval(10);
    while (!isEnding) {
        std::this_thread::sleep_for(interval);
        if (const auto grabber = CaptureDevice.Get())
            grabber->Grab();
    }
}

// Starts the frame grabber, if there is one, with a thread that fetches its frames. Also creates the two forms for it.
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

    const auto settings = MakeForm(CaptureFormInstance, "CaptureForm", 0, 0, 250, 100);
    settings->SetTop(GuiHeight() - settings->Bottom());   // in the lower left corner
    AddChild(settings);

    const auto captureMode = MakeForm(CaptureModeFormInstance, "CaptureModeForm", 150, 150, 45, 20);
    Listen(captureMode->reverted, [this] { ResumeNormalMode(); });
    AddChild(captureMode);
}

// Shows the licence agreement in the middle of the window. Called again when the size of the window has changed.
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

    constexpr int agreementResource = 135;
    const String agreement = LoadTextResource(agreementResource).c_str();   // without the NUL at its end
    page->ShowText(agreement.RemoveAll("\r"), BindWeak(this, &GLDocument::CreateForms));
}

// Hides everything except the image of the frame grabber and the button that ends this mode.
void GLDocument::EnterCaptureMode()
{
    Log("Entering Capture Mode");
    RunOnGuiThread("GLDocument::EnterCaptureMode", [self = shared_from_this()] {
        const auto document = std::static_pointer_cast<GLDocument>(self);
        document->PushVisibility();   // ResumeNormalMode restores which forms were visible
        HideAllChildren(*document);
        constexpr bool raise = true;
        if (const auto form = CaptureModeFormInstance.Get())
            form->Show(raise);
        if (document->GetBackgroundControl())
            DrawSettings()->Show3DView = false;
    });
}

// Shows the forms again that EnterCaptureMode has hidden.
void GLDocument::ResumeNormalMode()
{
    Log("Resuming Normal Mode");
    RunOnGuiThread("GLDocument::ResumeNormalMode",
                   [self = shared_from_this()] { std::static_pointer_cast<GLDocument>(self)->PopVisibility(); });
}

}
