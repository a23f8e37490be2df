// dicom_browser_picture FOLDER OUT.png: shows the studies of the first patient below a folder, without a window.
#include "browser/PACSStudyForm.h"
#include "dicom/list/DicomDirectory.h"
#include "dicom/list/FolderImport.h"
#include "gl/tests/host/OffscreenGL.h"
#include "gui/HeadControl.h"
#include "gui/Projection.h"
#include "gui/input/MouseInput.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/tasks/Workers.h"
#include "gui/tests/OffscreenGui.h"
#include "platform/Files.h"

#include <iostream>

#include <unistd.h>

using namespace osmara;

int main(int argc, char** argv)
{
    if (argc != 3) {
        std::cerr << "dicom_browser_picture FOLDER OUT.png\n";
        return 2;
    }
    const int width = 1280, height = 900;
    StartOffscreenGui(width, height);
    const OffscreenScreen screen(width, height);
    InitGLState();
    const auto root = MakeControl<BareRoot>();
    RootControl.Set(root);

    const auto directory = std::make_shared<DicomDirectory>();
    ImportFolder(directory, FromNativePath(argv[1]));
    if (directory->GetPatients().empty()) {
        std::cerr << "There is no patient.\n";
        return 1;
    }
    const auto form = MakeControl<PACSStudyForm>("PACSStudyForm_0", 20, 20, 1020, 860);
    root->AddChild(form);
    form->ViewPatient(directory->GetPatients()[0]);

    for (int frame = 0; frame < 100; ++frame) {   // the pictures come from other threads
        screen.Bind();
        screen.Clear(Color::DarkGrey);
        DrawGuiFrame(*root);
        usleep(10000);
    }
    const bool isSaved = screen.Save(argv[2]);
    StopMouseInput(1000);
    StopBackgroundTasks(5000);
    RootControl.Set(nullptr);
    return isSaved ? 0 : 1;
}
