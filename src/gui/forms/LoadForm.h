#pragma once

#include "foundation/Instance.h"
#include "gui/forms/FileSetForm.h"

namespace osmara {

struct OpenFileDialog;

// The one place where the user loads work that was saved: any file of a set stands for all of them. Handlers run on the
// OpenGL worker.
class LoadForm : public FileSetForm {
public:
    explicit LoadForm(String name);
    void Connect() override;

    // The handlers add the file's content to what is shown, or put it in its place.
    void AddLoadType(const String& typeName, const String& description, const String& extension, Handler append,
                     Handler replace);
    void OnUpdate() override;

private:
    enum Way { Append, Replace };
    void ChooseFile(Way way);
    void Load(const String& path, Way way);

    LoadForm(String name, std::shared_ptr<PictureButton> appendButton, std::shared_ptr<PictureButton> replaceButton);
    const std::shared_ptr<PictureButton> appendButton, replaceButton;
    const std::shared_ptr<OpenFileDialog> dialog;
};

inline Instance<LoadForm> LoadFormInstance;

}
