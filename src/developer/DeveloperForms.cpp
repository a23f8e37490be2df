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

// Has HeadControl::CreateStandardForms create the form and store it in its Instance.
template <class T>
static void Register(const char* name, Instance<T>& instance)
{
    RegisterStandardForm(name, [&instance](const String& formName, int top, int left, int width, int height) {
        const auto form = MakeControl<T>(formName, top, left, width, height);
        instance.Set(form);
        return form;
    });
}

// HeadControl::CreateStandardForms looks for these names, so call this before it.
void RegisterDeveloperForms()
{
    Register("ConfigForm", ConfigFormInstance);
    Register("MatrixForm", MatrixFormInstance);
    Register("FBOPreviewForm", FBOPreviewFormInstance);
    Register("ShaderEditorForm", ShaderEditorFormInstance);
    Register("ComputeShaderEditorForm", ComputeShaderEditorFormInstance);
    Register("TextureViewerForm", TextureViewerFormInstance);
}

// Returns the forms for the menu of "Home". Every user may open the first one, and only developers the others.
std::vector<DeveloperForm> ListDeveloperForms()
{
    std::vector<DeveloperForm> forms{{"Window Settings", ConfigFormInstance.Get()}};
    if (Settings::DebugMode)
        forms.insert(forms.end(), {{"Shader Editor", ShaderEditorFormInstance.Get()},
                                   {"Compute Shader Editor", ComputeShaderEditorFormInstance.Get()},
                                   {"Texture Viewer", TextureViewerFormInstance.Get()},
                                   {"Framebuffer Preview", FBOPreviewFormInstance.Get()},
                                   {"Matrix Editor", MatrixFormInstance.Get()}});
    const auto isMissing = [](const DeveloperForm& entry) { return !entry.form; };
    std::erase_if(forms, isMissing);
    return forms;
}

}
