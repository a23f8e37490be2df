#pragma once

#include "foundation/Instance.h"
#include "gui/forms/FileSetForm.h"

namespace osmara {

struct SaveFileDialog;

// The one place where the user saves work, as a set of files. Handlers run on the OpenGL worker.
class SaveForm : public FileSetForm {
public:
    explicit SaveForm(String name);
    void Connect() override;

    void AddSaveType(const String& typeName, const String& description, const String& extension, Handler handler);
    void OnUpdate() override;

private:
    explicit SaveForm(String name, std::shared_ptr<PictureButton> saveButton);
    void ChooseFile();
    void SaveSelected(const String& path);
    static void Save(const FileTypes& types, const String& base);

    const std::shared_ptr<PictureButton> saveButton;
    const std::shared_ptr<SaveFileDialog> dialog;
};

inline Instance<SaveForm> SaveFormInstance;

}
