#include "app/ShutDown.h"

#include "app/GLWindow.h"
#include "devices/Headset.h"
#include "document/Features.h"
#include "document/GLDocument.h"
#include "foundation/Instance.h"
#include "foundation/Log.h"
#include "gl/GLContext.h"
#include "gl/text/Font.h"
#include "gui/input/MouseInput.h"
#include "gui/tasks/Workers.h"
#include "navigation/IGTLForm.h"
#include "net/ServerInterface.h"
#include "platform/FileDialog.h"
#include "platform/Process.h"
#include "platform/Window.h"
#include "template/DataSynk.h"

namespace osmara {

constexpr int patienceMilliseconds = 5000;   // for each kind of thread

bool StopWork()
{
    static constinit Mutex oneAtATime;   // the display may go while the program is ending
    const MutexLock guard(oneAtATime);
    bool allEnded = true;
    const auto check = [&allEnded](const char* name, bool ended) {
        if (!ended)
            Log(String("Did not end in time: ") + name);
        allEnded = allEnded && ended;
    };
    check("mouse input", StopMouseInput(patienceMilliseconds));
    if (const auto scene = DataSynkInstance.Get())
        scene->WriteAlignmentsNow();   // the worker that would do it may be busy to the end
    if (const auto document = Document.Get())
        check("services", document->StopServices(patienceMilliseconds));
    CloseFileDialogs();   // the workers wait for them
    check("tasks", StopBackgroundTasks(patienceMilliseconds));
    return allEnded;
}

void LeaveHeadset()
{
    const auto headset = VRConnection.Get();
    if (!headset)
        return;
    if (const auto scene = DataSynkInstance.Get())
        scene->WriteAlignmentsNow();
    headset->Shutdown();
    VRConnection.Set(nullptr);
}

// Taking a day's records apart takes seconds. They are kept to the very end, when the system has their memory back at
// once; not static, or the compiler would see that nobody reads it.
std::shared_ptr<DicomDirectory>* recordsToTheEnd = nullptr;

void ShutDown()
{
    LeaveHeadset();
    if (!StopWork()) {
        // What hangs may still use everything that would be taken away now.
        Log("Goodbye. LogOffQuit=0");
        LeaveAtOnce(0);
    }

    if (const auto document = Document.Get())
        recordsToTheEnd = new std::shared_ptr(document->receivedDirectory.Get());
    ClearAndSwap();
    GuiFont = SmallFont = FixedFont = nullptr;
    ReleaseGL();
    MainWindow::DeleteMainContext();
    if (const auto navigation = IGTLFormInstance.Get())
        navigation->Disconnect();
    ServerInterfaceInstance.Set(nullptr);
    // Forms hold scans, whose end sends signals: among the statics it may come after those have gone.
    for (auto& [tool, row] : Features.forms)
        row.form.Set(nullptr);
    ClearInstances();
    MainWindow::Close();
    Log("Goodbye. LogOffQuit=0");
}

}
