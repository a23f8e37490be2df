#pragma once

#include "gui/forms/Form.h"
#include "gui/widgets/Button.h"

#include <functional>
#include <optional>
#include <vector>

namespace osmara {

class CheckBox;
class VerticalControlGroup;

// Whether it went well, and what the user has to know of it then.
struct FileResult {
    FileResult(bool isGood, String remark = {}) : isGood(isGood), remark(std::move(remark)) {}
    explicit operator bool() const { return isGood; }
    bool isGood;
    String remark;
};

// One file of the set is loaded or saved in two steps, and each tells whether it went well. The first comes at once, on
// the thread of the file dialog, and returns the second: it reads the file, or takes what is there at that moment, be
// it empty. No second step: the file cannot be read, or there is nothing that could be saved. The first may tell why,
// in a sentence that helps more than "not successful".
struct FileStep : std::function<FileResult()> {
    using std::function<FileResult()>::function;
    static FileStep Refuse(String reason)
    {
        FileStep none;
        none.reason = std::move(reason);
        return none;
    }
    String reason;
};
using FileHandler = std::function<FileStep(String path)>;

// A piece of the user's work is a set of files with one base name, one file for each kind of content. The forms that
// load and save such a set have this in common: a list of the kinds, to be ticked, and the calls of their handlers.
class FileSetForm : public Form {
public:
    void Connect() override;

protected:
    struct FileType {
        std::shared_ptr<CheckBox> box;
        String extension;   // with its dot
        std::vector<FileHandler> handlers;
        std::function<bool()> hasContent = {};   // of a type that is saved: whether anything of it is there
        std::function<String()> findLoss = {};   // of a type that is loaded: see LoadForm
    };
    using FileTypes = std::vector<FileType>;

    // The words are those of the control names: "Load" or "Save".
    FileSetForm(String name, const String& word, const String& description,
                std::vector<std::shared_ptr<PictureButton>> actionButtons);

    void AddType(const String& typeName, const String& description, FileType type);   // its box is made here
    FileTypes AllTypes() const;   // in the order in which they were added
    FileTypes SelectedTypes() const;

    struct File {
        String path;
        FileStep finish = {};
        bool IsReady() const { return bool(finish); }
    };
    using Files = std::vector<File>;
    static File Begin(const FileHandler& handler, const String& path);

    // The paths that were loaded or saved, and those that were not, as lists to be read; and all remarks.
    struct Outcome {
        String success, failure, remarks;
        bool isExplained = true;   // each failure by a remark
        bool IsAsWished() const { return !success.empty() && failure.empty() && remarks.empty(); }
    };
    static Outcome Finish(const Files& files);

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

// What stands in front of the first of these extensions that the file's name contains. Folders may have dots too, and
// "case.information" has no ".info".
std::optional<String> BaseOfFileSet(const String& path, const std::vector<String>& extensions);

}
