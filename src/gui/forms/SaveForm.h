#pragma once

#include "foundation/Instance.h"
#include "gui/forms/FileSetForm.h"

#include <set>

namespace osmara {

struct SaveFileDialog;

// The one place where the user saves work, as a set of files: that which is there when he has chosen their name.
class SaveForm : public FileSetForm {
public:
    explicit SaveForm(String name);
    void Connect() override;

    void AddSaveType(
        const String& typeName, const String& description, const String& extension, FileHandler handler,
        std::function<bool()> hasContent = [] { return true; });
    void Show(bool raise) override;   // with those ticked of which there is something to save
    void OnUpdate() override;

private:
    explicit SaveForm(String name, std::shared_ptr<PictureButton> saveButton);
    void ChooseFile();
    static void SaveSelected(const FileTypes& all, const FileTypes& selected, const String& path);
    static void Save(const Files& files);

    const std::shared_ptr<PictureButton> saveButton;
    const std::shared_ptr<SaveFileDialog> dialog;
    std::set<std::shared_ptr<CheckBox>> leftOut;   // until there is something again; for Show alone
};

inline Instance<SaveForm> SaveFormInstance;

}
