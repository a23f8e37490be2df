// Opens a body area without a window, turns every third structure on, and writes what the 2D and the 3D view show:
//     scene_picture PROGRAM_FOLDER BODY_AREA PICTURE.png
// The folder is the program's own, with the sample anatomy in it.

#include "foundation/Paths.h"
#include "foundation/Settings.h"
#include "gl/ShaderManager.h"
#include "gl/tests/host/OffscreenGL.h"
#include "gui/GuiTaskQueue.h"
#include "gui/HeadControl.h"
#include "gui/WindowGeometry.h"
#include "gui/Workers.h"
#include "template/DataSynk.h"
#include "template/ElementManager.h"

#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <thread>

using namespace osmara;

static void DrawFrame(const OffscreenScreen& screen)
{
    const auto scene = DataSynkInstance.Get();
    RunGuiTasks();
    scene->OnUpdate();
    screen.Bind();
    screen.Clear(Color::Black);
    scene->Draw();
}

static void OpenAndWait(int bodyArea)
{
    DataSynkInstance.Get()->OpenBodyArea(bodyArea, 0, 0);
    std::atomic<bool> loaded = false;
    PostBackgroundOpenGLTask("scene_picture", [&] { loaded = true; });
    while (!loaded) {
        RunGuiTasks();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

int main(int argc, char** argv)
{
    if (argc < 4) {
        std::puts("scene_picture PROGRAM_FOLDER BODY_AREA PICTURE.png");
        return 2;
    }
    const std::string picture = std::filesystem::absolute(argv[3]);
    std::filesystem::current_path(argv[1]);
    GetBaseDirectory();
    Settings::GuiScalePercent = 100;
    constexpr int width = 1024, height = 768;
    UpdateWindowGeometry(width, height);
    StartOffscreenGL();
    const OffscreenScreen screen(width, height);
    if (!LoadShaders())
        return 1;
    StartBackgroundOpenGLTask([] {
        static thread_local OffscreenWorkerContext context;
        return true;
    });
    const auto root = MakeControl<HeadControl>();
    RootControl.Set(root);
    ElementManager::EnsureInstance();
    LoadBodyAreaData();
    DataSynkInstance.Set(MakeControl<DataSynk>());
    OpenAndWait(atoi(argv[2]));

    const auto area = DataSynkInstance.Get()->GetBodyArea();
    const auto elements = area->anatomicalStructures->GetElements();
    for (size_t i = 0; i < elements.size(); i += 3)
        ElementManager::SetVisible(elements[i], true, true, true, true, true);
    DrawFrame(screen);
    DrawFrame(screen);
    screen.Save(picture);

    DrawSettings()->Show2DView = false;
    DrawSettings()->Show3DView = DrawSettings()->Render3DView = true;
    DrawFrame(screen);
    screen.Save(picture.substr(0, picture.size() - 4) + "-3d.png");
    StopBackgroundTasks(5000);
    std::_Exit(0);
}
