#include "gui/forms/SaveForm.h"

#include "foundation/Paths.h"
#include "gui/FormParts.h"
#include "gui/HeadControl.h"
#include "gui/forms/FileDialog.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/tasks/Workers.h"

#include <algorithm>

namespace osmara {

constexpr int savePicture = 173;   // its number in the program's resources

// The file dialog gets its callback in ChooseFile.
SaveForm::SaveForm(String name)
    : FileSetForm(
          std::move(name), "Save",
          "Please select the types of files you would like to save.  One file will be created for each type you "
          "select, and they will share a filename.  They can be loaded again later individually, or as a group."),
      saveButton(MakeToolButton("ButtonSave", "Save", savePicture)), dialog(std::make_shared<SaveFileDialog>(nullptr))
{
    dialog->SetUp("Save File(s) As...", {{"All Files (*.*)", "*.*"}}, GetDefaultFolder());
}

void SaveForm::Connect()
{
    FileSetForm::Connect();
    Listen(saveButton->clicked, [this](auto) { ChooseFile(); });
}

// Adds a type of file that can be saved. `handler` copies the content, and returns the function that writes the file.
// `hasContent` returns whether there is anything of this type to save.
void SaveForm::AddSaveType(const String& typeName, const String& description, const String& extension,
                           FileHandler handler, std::function<bool()> hasContent)
{
    FileType type;
    type.extension = extension;
    type.save = std::move(handler);
    type.hasContent = std::move(hasContent);
    AddType(typeName, description, std::move(type));
}

void SaveForm::OnUpdate()
{
    const FileTypes types = SelectedTypes();   // if none is selected, the button stays enabled, and explains what to do
    const auto hasContent = [](const FileType& type) { return type.hasContent(); };
    saveButton->disabled = dialog->IsBusy() || (!types.empty() && std::ranges::none_of(types, hasContent));
}

// Lets the user choose a name. When that is done, SaveSelected runs on the dialog's thread, with the types that are
// ticked now.
void SaveForm::ChooseFile()
{
    const FileTypes types = SelectedTypes();
    if (types.empty()) {
        ShowMessageBox("File Save Error", "Please select a type of file you would like to save.");
        return;
    }
    if (dialog->IsBusy())
        return;
    dialog->SetCallback([all = AllTypes(), types](const String& path) { SaveSelected(all, types, path); });
    dialog->Start();
    OnUpdate();   // disables the button at once, not only in the next frame
    Hide();
}

// Whether the file dialog has already asked whether to replace this file. It hasn't asked about an existing file whose
// name differs from the chosen one in upper and lower case, and which would be replaced, too.
static bool IsChosenFile(const String& file, const String& chosenFile)
{
    const String nameOnDisk = FromNativePath(NativePath(file));
    return nameOnDisk == chosenFile;
}

// Runs on the dialog's thread, when the user has chosen a name. Writes a file for each selected type that has content.
// All files that exist already under this name are replaced, too, even by empty ones: otherwise they would later be
// loaded together with the new ones.
void SaveForm::SaveSelected(const FileTypes& allTypes, const FileTypes& selectedTypes, const String& chosenFile)
{
    const String base = FindBase(chosenFile, allTypes).value_or(chosenFile);
    Files files;
    String filesToConfirm;
    for (const FileType& type : allTypes) {
        const String file = base + type.extension;
        const bool exists = FileExists(file), isEmpty = !type.hasContent();
        const bool isSelected = std::ranges::count(selectedTypes, type.box, &FileType::box) > 0;
        const bool mustSaveContent = isSelected && !isEmpty;
        if (!exists && !mustSaveContent)
            continue;
        files.push_back(RunFirstStep(type.save, file));   // copies the content, and doesn't write yet
        const bool willReplaceFile = exists && files.back().CanFinish();
        if (willReplaceFile && (isEmpty || !IsChosenFile(file, chosenFile)))
            filesToConfirm += "\n" + PathForDisplay(file) + (isEmpty ? "  (with nothing in it)" : "");
    }
    AskAndSave(files, filesToConfirm);
}

// Writes the files, after the user has agreed to replace those in `filesToConfirm`. If that is empty, nothing is asked.
// After a question, a message is only necessary if something went wrong.
void SaveForm::AskAndSave(const Files& files, const String& filesToConfirm)
{
    if (filesToConfirm.empty()) {
        ShowOutcome(Finish(files));
        return;
    }
    const auto saveConfirmed = [files] {
        const Outcome outcome = Finish(files);
        if (!outcome.IsCompleteSuccess())
            ShowOutcome(outcome);
    };
    ShowMessageBox("File Save", "These files exist already.  Do you want to replace them?" + filesToConfirm,
                   YesButton | NoButton, [saveConfirmed](int answer) {
                       if (answer == YesAnswer)
                           RunSaving("SaveForm::Save", saveConfirmed);
                   });
}

void SaveForm::ShowOutcome(const Outcome& outcome)
{
    ShowMessageBox("Save Notification", Describe(outcome) + outcome.remarks);
}

// Tells the user which files were saved, and which were not.
String SaveForm::Describe(const Outcome& outcome)
{
    const bool hasSuccess = !outcome.success.empty(), hasFailure = !outcome.failure.empty();
    if (hasFailure && hasSuccess)
        return "Part of your work was not saved successfully, make sure the data you are trying to save exists.\n"
               "(Success saving: " +
               outcome.success + ")\n(Failure saving: " + outcome.failure + ")";
    if (hasFailure)
        return "Your work was not saved successfully, please make sure the filename exists and try again.\n(" +
               outcome.failure + ")";
    if (hasSuccess)
        return "Your work was saved successfully. (" + outcome.success + ")";
    return "Please selected valid data to save.";
}

}
