#pragma once

#include "foundation/Instance.h"
#include "gui/forms/FileSetForm.h"

namespace osmara {

struct SaveFileDialog;

// The only form with which the user saves work, as a set of files. It saves what exists when the user chooses
// the name. An existing set of that name, perhaps another patient's, is replaced as a whole. Otherwise its remaining
// files would later be loaded together with the new ones.
class SaveForm : public FileSetForm {
public:
    explicit SaveForm(String name);
    void Connect() override;

    void AddSaveType(
        const String& typeName, const String& description, const String& extension, FileHandler handler,
        std::function<bool()> hasContent = [] { return true; });
    void OnUpdate() override;

private:
    std::vector<std::shared_ptr<Control>> ActionButtons() const override { return {saveButton}; }
    void ChooseFile();
    static void SaveSelected(const FileTypes& allTypes, const FileTypes& selectedTypes, const String& chosenFile);
    static void AskAndSave(const Files& files, const String& filesToConfirm);
    static void ShowOutcome(const Outcome& outcome);
    static String Describe(const Outcome& outcome);

    const std::shared_ptr<PictureButton> saveButton;
    const std::shared_ptr<SaveFileDialog> dialog;
};

inline Instance<SaveForm> SaveFormInstance;

}
