#pragma once

#include "foundation/Instance.h"
#include "gui/forms/FileSetForm.h"

namespace osmara {

struct OpenFileDialog;

// The one place where the user loads work that was saved: any file of a set stands for all of them. What was read joins
// the scene on the main thread, unless the patient has left meanwhile.
class LoadForm : public FileSetForm {
public:
    explicit LoadForm(String name);
    void Connect() override;

    // The handlers add the file's content to what is shown, or put it in its place. Where that costs unsaved work,
    // `findLoss` returns the question that is asked first. Main thread.
    void AddLoadType(const String& typeName, const String& description, const String& extension, FileHandler append,
                     FileHandler replace, std::function<String()> findLoss = {});
    void OnUpdate() override;

private:
    enum Way { Append, Replace };
    void ChooseFile(Way way);
    static void Load(const FileTypes& types, const String& path, Way way);
    static void PutIntoScene(const Files& files, bool wasAsked);   // then only what went otherwise is told

    LoadForm(String name, std::shared_ptr<PictureButton> appendButton, std::shared_ptr<PictureButton> replaceButton);
    const std::shared_ptr<PictureButton> appendButton, replaceButton;
    const std::shared_ptr<OpenFileDialog> dialog;
};

inline Instance<LoadForm> LoadFormInstance;

}
