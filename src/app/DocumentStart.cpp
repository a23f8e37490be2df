// What the document shows when the program starts, and capture mode, which hides it all again.

#include "app/ApplicationState.h"
#include "app/EULAForm.h"
#include "app/GLDocument.h"
#include "app/developer/DeveloperForms.h"
#include "foundation/Log.h"
#include "foundation/Thread.h"
#include "gl/DrawSettings.h"
#include "gui/GuiTaskQueue.h"
#include "gui/MessageBoxForm.h"
#include "gui/WindowGeometry.h"
#include "platform/Window.h"
#include "vr/CaptureBase.h"
#include "vr/CaptureModeForm.h"

#include <chrono>

namespace osmara {

void GLDocument::CreateStandardForms()
{
    MainWindow::MakeMainContextCurrent();
    RegisterDeveloperForms();
    HeadControl::CreateStandardForms();
    StartCapture();
    ShowEula();
}

void GLDocument::StartCapture()
{
    Log("Testing CaptureRGB");
    CaptureDevice.Set(FindCaptureDevice());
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

    const auto form = MakeControl<CaptureModeForm>("CaptureModeForm", 150, 150, 45, 20);
    Listen(form->reverted, [this] { ResumeNormalMode(); });
    CaptureModeFormInstance.Set(form);
    AddChild(form);
}

void GLDocument::ShowEula()
{
    const int width = GuiWidth(), height = GuiHeight();
    auto page = EULAFormInstance.Get();
    if (!page) {
        page = MakeControl<EULAForm>("EULAForm", height / 8, width / 8, 3 * width / 4, 3 * height / 4);
        EULAFormInstance.Set(page);
    }
    if (HasChild(page))
        page->SetBounds(height / 8, width / 8, 3 * width / 4, 3 * height / 4);
    else
        AddChild(page);
    const std::weak_ptr<Control> self = weak_from_this();
    const String agreement = LoadTextResource(135).c_str();   // without the NUL at its end
    page->ShowText(agreement.RemoveAll("\r"), [self](int answer) {
        if (const auto document = std::static_pointer_cast<GLDocument>(self.lock()))
            document->CreateForms(answer);
    });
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
        const auto settings = DrawSettings();
        if (settings && document->GetBackgroundControl())
            settings->Show3DView = false;
    });
}

void GLDocument::ResumeNormalMode()
{
    Log("Resuming Normal Mode");
    RunOnGuiThread("GLDocument::ResumeNormalMode",
                   [self = shared_from_this()] { std::static_pointer_cast<GLDocument>(self)->PopVisibility(); });
}

}
