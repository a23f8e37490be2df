#pragma once

#include "foundation/Mutex.h"
#include "foundation/String.h"
#include "gui/tasks/CaseNumber.h"
#include "platform/FileDialog.h"

#include <atomic>
#include <functional>
#include <memory>

namespace osmara {

// Asks the user for a file or a folder, with the desktop's own dialog. Make it with std::make_shared, set it up, and
// start it whenever the user presses the button that stands for it; disable that button while the dialog is busy.
class FileDialog : public std::enable_shared_from_this<FileDialog> {
public:
    // Only when something was chosen, and a file only for the patient for whom the dialog was opened. Then at once, on
    // the dialog's own thread: what is saved or loaded there waits for no filter or import, and so finds what the user
    // sees.
    using Callback = std::function<void(String path)>;

    // The next dialog starts with what was chosen last, and for another patient in the same folder; the first one in
    // this folder.
    void SetUp(String newTitle, std::vector<FileFilter> newFilters, String newFolder);
    void SetCallback(Callback newCallback);

    void Start();                          // returns at once; does nothing while the dialog is open
    bool IsBusy() const { return busy; }   // from Start until the callback has returned

protected:
    struct Kind {
        FileDialogRequest::Kind kind;
        const char *taskName, *title;
    };
    FileDialog(const Kind& kind, Callback callback);

private:
    void Show();
    FileDialogRequest MakeRequest() const;

    const Kind kind;
    std::atomic<bool> busy = false;
    mutable Mutex lock;   // guards all below, never held while the dialog is open
    Callback callback;
    String title = kind.title, folder = "c:\\";
    std::vector<FileFilter> filters{{"All Files (*.*)", "*.*"}};
    String result;
    ThisCase caseOfResult;
};

struct OpenFileDialog : FileDialog {
    explicit OpenFileDialog(Callback callback);
};
struct SaveFileDialog : FileDialog {
    explicit SaveFileDialog(Callback callback);
};
struct OpenFolderDialog : FileDialog {
    explicit OpenFolderDialog(Callback callback);
};

// Whether the user is choosing where to save, or that is still being written. The program must not end without a word.
bool IsSaving();
void RunSaving(String taskName, std::function<void()> save);   // on a thread of its own

// For a save dialog's callback that has added an extension: the dialog has asked about the name that was typed, and
// about no other. Saves at once, or asks first and then saves on a thread of its own.
void SaveOrAsk(const String& typed, const String& file, std::function<void()> save);

}
