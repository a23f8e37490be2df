// Shows the widgets and forms of gui/ in a window, so that they can be tried by hand or by a script. What the user does
// is printed, and shown in the first line of the window.
//     gui_demo [width height [scale in percent]]

#include "foundation/DateTime.h"
#include "foundation/Settings.h"
#include "gl/GLContext.h"
#include "gl/GLName.h"
#include "gl/text/Font.h"
#include "gl/textures/ScreenTarget.h"
#include "gui/HeadControl.h"
#include "gui/Projection.h"
#include "gui/WindowGeometry.h"
#include "gui/demo/Forms.h"
#include "gui/demo/Widgets.h"
#include "gui/input/HotkeyManager.h"
#include "gui/input/MouseInput.h"
#include "gui/input/WindowInput.h"
#include "gui/tasks/Workers.h"
#include "gui/widgets/Label.h"
#include "platform/FileDialog.h"
#include "platform/TextToSpeech.h"
#include "platform/Window.h"

#include <GL/glew.h>
#include <cstdio>
#include <cstdlib>

using namespace osmara;

// Draws a plain background in place of a scene.
class DemoRoot : public HeadControl {
public:
    void FillRect(const Color&) override {}
    void Render() override
    {
        glClearColor(0, 0.1f, 0.3f, 1);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        BeginGuiFrame();
        HeadControl::Render();
        EndGuiFrame();
    }
};

static bool LoadFonts()
{
    for (auto* font : {&GuiFont, &SmallFont, &FixedFont})
        *font = std::make_shared<Font>();
    return GuiFont->Load("Arial Bold", 14, 8, 2) && SmallFont->Load("Arial", 12, 8, 2) &&
           FixedFont->Load("Consolas", 14, 4, 1);
}

static std::shared_ptr<HeadControl> MakeRoot()
{
    const auto root = MakeControl<DemoRoot>();
    RootControl.Set(root);
    const auto signal = MakeControl<Label>("Signal", 10, 30, 600, "No signal yet", 0);
    const auto tell = [signal](const String& text) {
        signal->SetText(text);
        std::puts(text.c_str());
        std::fflush(stdout);
    };
    root->AddChild(signal);
    root->AddChild(MakeWidgets(tell));
    root->CreateStandardForms();
    AddForms(*root, tell);
    HotkeyManager::Get()->Register({.virtualKey = Key::F1 + 6},
                                   [tell](HotkeyInfo&, unsigned count) { tell("F7 pressed " + String(count)); });
    return root;
}

static void Run(HeadControl& root)
{
    for (;;) {
        while (const auto message = MainWindow::NextMessage()) {
            if (message->number == Message::Close || message->number == Message::EndSession)
                return;
            if (message->number == Message::Size) {
                UpdateWindowGeometry(message->Low(), message->High());
                root.SetBounds(0, 0, GuiWidth(), GuiHeight());
            }
            DispatchInput(*message, MainWindow::HeldKeys());
        }
        CaretVisible = Milliseconds() / 500 % 2;
        root.Update();
        root.Render();
        MainWindow::SwapBuffers();
        DeleteReleasedGLObjects();
        MainWindow::WaitForEvents(16);
    }
}

int main(int argc, char** argv)
{
    const int width = argc > 2 ? std::atoi(argv[1]) : 1024, height = argc > 2 ? std::atoi(argv[2]) : 768;
    Settings::GuiScalePercent = argc > 3 ? std::atoi(argv[3]) : 100;
    if (const char* speaker = std::getenv("SPEECH_PROGRAM"))
        TextToSpeech::Get().program = speaker;
    if (const char* dialog = std::getenv("FILE_DIALOG_PROGRAM"))
        FileDialogProgram = dialog;

    const std::string error = MainWindow::Open({.title = "Toolkit", .area = {0, 0, width, height}});
    if (!error.empty() || !LoadGLFunctions() || !LoadFonts()) {
        std::fprintf(stderr, "Cannot start: %s\n", error.empty() ? "no OpenGL functions or no fonts" : error.c_str());
        return 1;
    }
    InitGLState();
    UpdateWindowGeometry(width, height);
    StartBackgroundOpenGLTask(MainWindow::MakeWorkerContextCurrent);
    StartBackgroundRegularTask();
    Run(*MakeRoot());

    StopMouseInput(5000);
    CloseFileDialogs();
    StopBackgroundTasks(5000);
    ReleaseGL();
    ClearInstances();
    MainWindow::Close();
}
