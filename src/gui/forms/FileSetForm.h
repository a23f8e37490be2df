#pragma once

#include "gui/forms/Form.h"
#include "gui/widgets/Button.h"

#include <functional>
#include <optional>
#include <vector>

namespace osmara {

class CheckBox;
class VerticalControlGroup;

// A piece of the user's work is a set of files with one base name, one file for each kind of content. The forms that
// load and save such a set have this in common: a list of the kinds, to be ticked, and the calls of their handlers.
class FileSetForm : public Form {
public:
    void Connect() override;

protected:
    using Handler = std::function<bool(String path)>;   // whether the file was loaded or saved

    struct FileType {
        std::shared_ptr<CheckBox> box;
        String extension;   // with its dot
        std::vector<Handler> handlers;
    };
    using FileTypes = std::vector<FileType>;

    // The words are those of the control names: "Load" or "Save".
    FileSetForm(String name, const String& word, const String& description,
                std::vector<std::shared_ptr<PictureButton>> actionButtons);

    void AddType(const String& typeName, const String& description, const String& extension,
                 std::vector<Handler> handlers);
    FileTypes SelectedTypes() const;   // in the order in which they were added

    // The full paths that a handler took and those on which it failed, as lists to be read.
    struct Outcome {
        String success, failure;
    };
    static Outcome CallHandlers(const FileTypes& types, const String& base, int handler);
    // The path without extension; nothing when the file is of none of these types.
    static std::optional<String> FindBase(const String& path, const FileTypes& types);

private:
    const std::shared_ptr<Control> description;
    const std::shared_ptr<VerticalControlGroup> typeGroup;
    const std::vector<std::shared_ptr<PictureButton>> actionButtons;
    const std::shared_ptr<PictureButton> cancelButton;
    mutable Mutex lock;   // guards types
    FileTypes types;
};

// What stands in front of the first of these extensions that the file's name contains. Folders may have dots too.
std::optional<String> BaseOfFileSet(const String& path, const std::vector<String>& extensions);

}
