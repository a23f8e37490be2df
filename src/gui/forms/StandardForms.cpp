#include "gui/forms/StandardForms.h"

#include "gui/HeadControl.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/ColorForm.h"
#include "gui/forms/LoadForm.h"
#include "gui/forms/MakeForm.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/forms/SaveForm.h"

#include <map>

namespace osmara {

using FormPtr = std::shared_ptr<Form>;

static std::map<String, StandardFormMaker>& RegisteredMakers()
{
    static std::map<String, StandardFormMaker> makers;
    return makers;
}

void RegisterStandardForm(const String& name, StandardFormMaker maker)
{
    RegisteredMakers()[name] = std::move(maker);
}

// Makes the form with the function that was registered for it, or an empty form if there is none.
static FormPtr MakeRegisteredForm(const String& name, int top, int left, int width, int height)
{
    const auto maker = RegisteredMakers().find(name);
    if (maker != RegisteredMakers().end())
        return maker->second(name, top, left, width, height);
    return MakeControl<Form>(name, top, left, width, height, Form::WithCloseBox);
}

// Called once, when the program starts. The forms are hidden at first. The numbers are top, left, width and height,
// with which a form starts: most adapt to their contents. The names of registered forms must be those that
// RegisterDeveloperForms uses, otherwise an empty form is made.
void HeadControl::CreateStandardForms()
{
    const int guiWidth = GuiWidth(), guiHeight = GuiHeight();
    const int top = guiHeight / 4, left = guiWidth / 4;
    AddChild(MakeForm(SaveFormInstance, "SaveForm"));
    AddChild(MakeForm(LoadFormInstance, "LoadForm"));
    AddChild(MakeForm(ColorFormInstance, "ColorForm", top, left, 100, 100));
    AddChild(MakeRegisteredForm("ConfigForm", top, left, 100, 100));
    AddChild(MakeRegisteredForm("MatrixForm", top, left, 0, 0));
    AddChild(MakeForm(MessageBoxFormInstance, "MessageBox", top, left, guiWidth / 2, guiHeight / 2));
    AddChild(MakeRegisteredForm("FBOPreviewForm", top, left, guiWidth / 3, guiHeight / 3));

    constexpr int gap = 10, editorWidth = 600;   // one editor is at the right of the window, the other at the left
    const int editorHeight = guiHeight - 2 * gap, rightEditorLeft = guiWidth - editorWidth - gap;
    AddChild(MakeRegisteredForm("ShaderEditorForm", gap, rightEditorLeft, editorWidth, editorHeight));
    AddChild(MakeRegisteredForm("ComputeShaderEditorForm", gap, gap, editorWidth, editorHeight));

    constexpr int viewerGap = 40;   // on all sides
    AddChild(MakeRegisteredForm("TextureViewerForm", viewerGap, viewerGap, guiWidth - 2 * viewerGap,
                                guiHeight - 2 * viewerGap));
}

}
