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

void GLDocument::CreateStandardForms()
{
    MainWindow::MakeMainContextCurrent();
    HeadControl::CreateStandardForms();
    StartCapture();
    ShowEula();
}

void GLDocument::StartCapture()
{
    Log("Testing CaptureRGB");
    CaptureDevice.Set(StartCaptureDevice());
    if (CaptureDevice.Get()) {
        Log("Using RGB-Pro");
        captureThread = StartThread([this] {
            while (!captureEnding) {
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
                if (const auto grabber = CaptureDevice.Get())
                    grabber->Grab();
            }
        });
    } else {
        Log("No Capture Devices found");
    }

    const auto settings = MakeForm(CaptureFormInstance, "CaptureForm", 0, 0, 250, 100);
    settings->SetTop(GuiHeight() - settings->Bottom());
    AddChild(settings);

    const auto form = MakeForm(CaptureModeFormInstance, "CaptureModeForm", 150, 150, 45, 20);
    Listen(form->reverted, [this] { ResumeNormalMode(); });
    AddChild(form);
}

void GLDocument::ShowEula()
{
    const int width = GuiWidth(), height = GuiHeight();
    auto page = EULAFormInstance.Get();
    if (!page)
        page = MakeForm(EULAFormInstance, "EULAForm", height / 8, width / 8, 3 * width / 4, 3 * height / 4);
    if (HasChild(page))
        page->SetBounds(height / 8, width / 8, 3 * width / 4, 3 * height / 4);
    else
        AddChild(page);
    const String agreement = LoadTextResource(135).c_str();   // without the NUL at its end
    page->ShowText(agreement.RemoveAll("\r"), BindWeak(this, &GLDocument::CreateForms));
}

void GLDocument::EnterCaptureMode()
{
    Log("Entering Capture Mode");
    RunOnGuiThread("GLDocument::EnterCaptureMode", [self = shared_from_this()] {
        const auto document = std::static_pointer_cast<GLDocument>(self);
        document->PushVisibility();
        HideAllChildren(*document);
        if (const auto form = CaptureModeFormInstance.Get())
            form->Show(true);
        if (document->GetBackgroundControl())
            DrawSettings()->Show3DView = false;
    });
}

void GLDocument::ResumeNormalMode()
{
    Log("Resuming Normal Mode");
    RunOnGuiThread("GLDocument::ResumeNormalMode",
                   [self = shared_from_this()] { std::static_pointer_cast<GLDocument>(self)->PopVisibility(); });
}

}
