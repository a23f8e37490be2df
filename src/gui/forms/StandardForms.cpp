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

static FormPtr MakeRegistered(const String& name, int top, int left, int width, int height)
{
    const auto maker = RegisteredMakers().find(name);
    return maker == RegisteredMakers().end() ? MakeControl<Form>(name, top, left, width, height, true)
                                             : maker->second(name, top, left, width, height);
}

void HeadControl::CreateStandardForms()
{
    const int w = GuiWidth(), h = GuiHeight();
    const struct {
        const char* name;
        int top, left, width, height;
        FormPtr (*make)(const String& name, int top, int left, int width, int height) = MakeRegistered;
    } rows[] = {
        {"SaveForm", 0, 0, 0, 0,
         [](const String& n, int, int, int, int) -> FormPtr { return MakeForm(SaveFormInstance, n); }},
        {"LoadForm", 0, 0, 0, 0,
         [](const String& n, int, int, int, int) -> FormPtr { return MakeForm(LoadFormInstance, n); }},
        {"ColorForm", h / 4, w / 4, 100, 100,
         [](const String& n, int t, int l, int fw, int fh) -> FormPtr {
             return MakeForm(ColorFormInstance, n, t, l, fw, fh);
         }},
        {"ConfigForm", h / 4, w / 4, 100, 100},
        {"MatrixForm", h / 4, w / 4, 0, 0},
        {"MessageBox", h / 4, w / 4, w / 2, h / 2,
         [](const String& n, int t, int l, int fw, int fh) -> FormPtr {
             return MakeForm(MessageBoxFormInstance, n, t, l, fw, fh);
         }},
        {"FBOPreviewForm", h / 4, w / 4, w / 3, h / 3},
        {"ShaderEditorForm", 10, w - 610, 600, h - 20},
        {"ComputeShaderEditorForm", 10, 10, 600, h - 20},
        {"TextureViewerForm", 40, 40, w - 80, h - 80},
    };
    for (const auto& row : rows)
        AddChild(row.make(row.name, row.top, row.left, row.width, row.height));
}

}
