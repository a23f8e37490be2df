#include "gui/forms/SaveForm.h"

#include "foundation/Paths.h"
#include "gui/BindWeak.h"
#include "gui/FormParts.h"
#include "gui/HeadControl.h"
#include "gui/forms/FileDialog.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/tasks/Workers.h"

namespace osmara {

SaveForm::SaveForm(String name) : SaveForm(std::move(name), MakeToolButton("ButtonSave", "Save", 173)) {}

SaveForm::SaveForm(String name, std::shared_ptr<PictureButton> save)
    : FileSetForm(
          std::move(name), "Save",
          "Please select the types of files you would like to save.  One file will be created for each type you "
          "select, and they will share a filename.  They can be loaded again later individually, or as a group.",
          {save}),
      saveButton(save), dialog(std::make_shared<SaveFileDialog>(nullptr))
{
    dialog->SetUp("Save File(s) As...", {{"All Files (*.*)", "*.*"}}, GetDefaultFolder());
}

void SaveForm::Connect()
{
    FileSetForm::Connect();
    Listen(saveButton->clicked, [this](auto) { ChooseFile(); });
    dialog->SetCallback(BindWeak(this, &SaveForm::SaveSelected));
}

void SaveForm::AddSaveType(const String& typeName, const String& description, const String& extension, Handler handler)
{
    AddType(typeName, description, extension, {std::move(handler)});
}

void SaveForm::OnUpdate()
{
    saveButton->disabled = dialog->IsBusy();
}

void SaveForm::ChooseFile()
{
    if (SelectedTypes().empty()) {
        ShowMessageBox("File Save Error", "Please select a type of file you would like to save.");
        return;
    }
    if (dialog->IsBusy())
        return;
    dialog->Start();
    OnUpdate();
    Hide();
}

// The dialog has asked about the name that was typed. Other files would be replaced without a word.
void SaveForm::SaveSelected(const String& path)
{
    const FileTypes types = SelectedTypes();
    const String base = FindBase(path, types).value_or(path);
    String replaced;
    for (const FileType& type : types) {
        const String file = base + type.extension;
        if (FileExists(file) && FromNativePath(NativePath(file)) != path)
            replaced += "\n" + ForDisplay(file);
    }
    if (replaced.empty()) {
        Save(types, base);
        return;
    }
    ShowMessageBox("File Save", "These files exist already.  Do you want to replace them?" + replaced,
                   YesButton | NoButton, [types, base](int answer) {
                       if (answer == YesAnswer)
                           PostBackgroundOpenGLTask("SaveForm::Save", [types, base] { Save(types, base); });
                   });
}

void SaveForm::Save(const FileTypes& types, const String& base)
{
    const auto [success, failure] = CallHandlers(types, base, 0);
    String message = "Please selected valid data to save.";
    if (!success.empty() && !failure.empty())
        message = "Part of your work was not saved successfully, make sure the data you are trying to save exists.\n"
                  "(Success saving: " +
                  success + ")\n(Failure saving: " + failure + ")";
    else if (!failure.empty())
        message = "Your work was not saved successfully, please make sure the filename exists and try again.\n(" +
                  failure + ")";
    else if (!success.empty())
        message = "Your work was saved successfully. (" + success + ")";
    ShowMessageBox("Save Notification", message);
}

}
