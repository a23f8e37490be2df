#include "developer/DeveloperForms.h"

#include "developer/ComputeShaderEditorForm.h"
#include "developer/ConfigForm.h"
#include "developer/FBOPreviewForm.h"
#include "developer/MatrixForm.h"
#include "developer/ShaderEditorForm.h"
#include "developer/TextureViewerForm.h"
#include "foundation/Settings.h"
#include "gui/forms/StandardForms.h"

namespace osmara {

template <class T>
static void Register(const char* name, Instance<T>& instance)
{
    RegisterStandardForm(name, [&instance](const String& formName, int top, int left, int width, int height) {
        const auto form = MakeControl<T>(formName, top, left, width, height);
        instance.Set(form);
        return form;
    });
}

void RegisterDeveloperForms()
{
    Register("ConfigForm", ConfigFormInstance);
    Register("MatrixForm", MatrixFormInstance);
    Register("FBOPreviewForm", FBOPreviewFormInstance);
    Register("ShaderEditorForm", ShaderEditorFormInstance);
    Register("ComputeShaderEditorForm", ComputeShaderEditorFormInstance);
    Register("TextureViewerForm", TextureViewerFormInstance);
}

std::vector<DeveloperForm> ListDeveloperForms()
{
    std::vector<DeveloperForm> forms{{"Window Settings", ConfigFormInstance.Get()}};
    if (Settings::DebugMode)
        forms.insert(forms.end(), {{"Shader Editor", ShaderEditorFormInstance.Get()},
                                   {"Compute Shader Editor", ComputeShaderEditorFormInstance.Get()},
                                   {"Texture Viewer", TextureViewerFormInstance.Get()},
                                   {"Framebuffer Preview", FBOPreviewFormInstance.Get()},
                                   {"Matrix Editor", MatrixFormInstance.Get()}});
    std::erase_if(forms, [](const DeveloperForm& row) { return !row.form; });
    return forms;
}

}
