#include "gui/forms/LoadForm.h"

#include "gui/BindWeak.h"
#include "gui/FormParts.h"
#include "gui/HeadControl.h"
#include "gui/forms/FileDialog.h"
#include "gui/forms/MessageBoxForm.h"

namespace osmara {

LoadForm::LoadForm(String name)
    : LoadForm(std::move(name), MakeToolButton("ButtonLoadAppend", "Append", 173),
               MakeToolButton("ButtonLoadReplace", "Replace", 173))
{
}

LoadForm::LoadForm(String name, std::shared_ptr<PictureButton> append, std::shared_ptr<PictureButton> replace)
    : FileSetForm(
          std::move(name), "Load",
          "Please select the types of files you would like to load, then select a file of one of the given types, "
          "and then the program will load all of the files with the same filename, one for each type.",
          {append, replace}),
      appendButton(append), replaceButton(replace), dialog(std::make_shared<OpenFileDialog>(nullptr))
{
    dialog->SetUp("Load File(s) As...", {{"All Files (*.*)", "*.*"}}, GetDefaultFolder());
}

void LoadForm::Connect()
{
    FileSetForm::Connect();
    Listen(appendButton->clicked, [this](auto) { ChooseFile(Append); });
    Listen(replaceButton->clicked, [this](auto) { ChooseFile(Replace); });
}

void LoadForm::AddLoadType(const String& typeName, const String& description, const String& extension, Handler append,
                           Handler replace)
{
    AddType(typeName, description, extension, {std::move(append), std::move(replace)});
}

void LoadForm::OnUpdate()
{
    appendButton->disabled = replaceButton->disabled = dialog->IsBusy();
}

void LoadForm::ChooseFile(Way way)
{
    if (SelectedTypes().empty()) {
        ShowMessageBox("File Load Error", "Please select a type of file you would like to load.");
        return;
    }
    if (dialog->IsBusy())
        return;
    dialog->SetCallback(BindWeak(this, [way](LoadForm& form, const String& path) { form.Load(path, way); }));
    dialog->Start();
    OnUpdate();
    Hide();
}

void LoadForm::Load(const String& path, Way way)
{
    const FileTypes types = SelectedTypes();
    const std::optional<String> base = FindBase(path, types);
    if (!base) {
        ShowMessageBox("File Load Error",
                       "The selected file is not of one of the types desired to be loaded.  Please try "
                       "again and selected a different file to load.");
        return;
    }
    const auto [success, failure] = CallHandlers(types, *base, way);
    String message = "Please selected valid files to load.";
    if (!success.empty() && !failure.empty())
        message = "Part of your work was not loaded successfully, please make sure the filename exists and try again.\n"
                  "(Success loading: " +
                  success + ")\n(Failure loading: " + failure + ")";
    else if (!failure.empty())
        message = "Your work was not loaded successfully, please make sure the filename exists and try again.\n(" +
                  failure + ")";
    else if (!success.empty())
        message = "Your work was loaded successfully.\n(" + success + ")";
    ShowMessageBox("Load Notification", message);
}

}
