#include "app/VtkOutput.h"

#include "foundation/Log.h"

#include <vtkNew.h>
#include <vtkObjectFactory.h>
#include <vtkOutputWindow.h>

namespace osmara {

class vtkOutputChecker : public vtkOutputWindow {
public:
    vtkTypeMacro(vtkOutputChecker, vtkOutputWindow);
    static vtkOutputChecker* New();

    void DisplayText(const char* text) override { Log("VTK ERROR: " + String(text)); }
};

vtkStandardNewMacro(vtkOutputChecker);

void SendVtkMessagesToLog()
{
    const vtkNew<vtkOutputChecker> output;
    vtkOutputWindow::SetInstance(output);
}

}
