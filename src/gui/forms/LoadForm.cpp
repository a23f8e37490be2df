#include "gui/forms/LoadForm.h"

#include "foundation/Log.h"
#include "foundation/Paths.h"
#include "gui/FormParts.h"
#include "gui/HeadControl.h"
#include "gui/forms/FileDialog.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/tasks/GuiTaskQueue.h"

namespace osmara {

constexpr int loadPicture = 173;   // its number in the program's resources

// The file dialog gets its callback in ChooseFile.
LoadForm::LoadForm(String name)
    : FileSetForm(
          std::move(name), "Load",
          "Please select the types of files you would like to load, then select a file of one of the given types, "
          "and then the program will load all of the files with the same filename, one for each type."),
      appendButton(MakeToolButton("ButtonLoadAppend", "Append", loadPicture)),
      replaceButton(MakeToolButton("ButtonLoadReplace", "Replace", loadPicture)),
      dialog(std::make_shared<OpenFileDialog>(nullptr))
{
    dialog->SetUp("Load File(s) As...", {{"All Files (*.*)", "*.*"}}, GetDefaultFolder());
}

void LoadForm::Connect()
{
    FileSetForm::Connect();
    Listen(appendButton->clicked, [this](auto) { ChooseFile(Append); });
    Listen(replaceButton->clicked, [this](auto) { ChooseFile(Replace); });
}

// Adds a type of file that can be loaded. The user chooses whether `append` adds its content to the scene, or `replace`
// replaces what is there. Before that, `makeLossQuestion`, if there is one, returns a question if unsaved work would be
// lost, otherwise an empty text.
void LoadForm::AddLoadType(const String& typeName, const String& description, const String& extension,
                           FileHandler append, FileHandler replace, std::function<String()> makeLossQuestion)
{
    FileType type;
    type.extension = extension;
    type.append = std::move(append);
    type.replace = std::move(replace);
    type.makeLossQuestion = std::move(makeLossQuestion);
    AddType(typeName, description, std::move(type));
}

void LoadForm::OnUpdate()
{
    appendButton->disabled = replaceButton->disabled = dialog->IsBusy();
}

// Lets the user choose a file. When that is done, Load runs on the dialog's thread, with the types that are ticked now.
void LoadForm::ChooseFile(LoadMode mode)
{
    const FileTypes types = SelectedTypes();
    if (types.empty()) {
        ShowMessageBox("File Load Error", "Please select a type of file you would like to load.");
        return;
    }
    if (dialog->IsBusy())
        return;
    dialog->SetCallback([types, mode](const String& path) { Load(types, path, mode); });
    dialog->Start();
    OnUpdate();   // disables the buttons at once, not only in the next frame
    Hide();
}

// Runs on the dialog's thread, when the user has chosen a file. Reads it and the other files of its set. The main
// thread then puts their contents into the scene.
void LoadForm::Load(const FileTypes& types, const String& path, LoadMode mode)
{
    const PatientSession sessionAtChoice;
    const std::optional<String> base = FindBase(path, types);
    if (!base) {
        ShowMessageBox("File Load Error",
                       "The selected file is not of one of the types desired to be loaded.  Please try "
                       "again and selected a different file to load.");
        return;
    }
    const FileSet fileSet = ReadFiles(types, *base, path, mode);
    PostToGuiThread("LoadForm::Finish", [fileSet, sessionAtChoice] { AskAndPutIntoScene(fileSet, sessionAtChoice); });
}

// If a file is missing or empty, its handler may fetch a file with the same name from a server. That may be another
// patient's. So the handler is then only called for the file that the user has chosen.
static bool IsChosenOrHasContent(const String& path, const String& chosenFile)
{
    return path == chosenFile || GetFileSize(path) > 0;
}

// Reads the file of each type whose path is `base` with the type's extension. This is the first step for each file. The
// second one, which changes the scene, follows later, and only for files that could be read (CanFinish).
LoadForm::FileSet LoadForm::ReadFiles(const FileTypes& types, const String& base, const String& chosenFile,
                                      LoadMode mode)
{
    FileSet fileSet;
    for (const FileType& type : types) {
        const String path = base + type.extension;
        if (IsChosenOrHasContent(path, chosenFile)) {
            fileSet.files.push_back(RunFirstStep(mode == Replace ? type.replace : type.append, path));
            const bool willReplaceContent = mode == Replace && fileSet.files.back().CanFinish();
            if (willReplaceContent && type.makeLossQuestion)
                fileSet.lossQuestions.push_back(type.makeLossQuestion);
        } else if (FileExists(path)) {
            fileSet.files.push_back({path});   // it has no content, and so is reported as a failure
        }
    }
    return fileSet;
}

// Returns the questions about all unsaved work that these files would replace, or an empty text if there is none. Once
// the patient has changed, nothing will be replaced, so there is nothing to ask.
String LoadForm::MakeLossQuestion(const FileSet& fileSet, const PatientSession& session)
{
    String question;
    for (const auto& makeQuestion : fileSet.lossQuestions)
        if (!session.HasEnded())
            question += makeQuestion();
    return question;
}

// Runs on the main thread. If unsaved work would be replaced, nothing is changed until the user has agreed. After this
// question, a message is only necessary if something went wrong.
void LoadForm::AskAndPutIntoScene(const FileSet& fileSet, const PatientSession& session)
{
    const String question = MakeLossQuestion(fileSet, session);
    if (question.empty()) {
        if (const auto outcome = PutIntoScene(fileSet.files, session))
            ShowOutcome(*outcome);
        return;
    }
    const auto loadConfirmed = [files = fileSet.files, session] {
        const auto outcome = PutIntoScene(files, session);
        if (outcome && !outcome->IsCompleteSuccess())
            ShowOutcome(*outcome);
    };
    ShowMessageBox("Replace?", question, YesButton | NoButton, [loadConfirmed](int answer) {
        if (answer == YesAnswer)
            RunOnGuiThread("LoadForm::Finish", loadConfirmed);
    });
}

// Finishes the loading on the main thread. Returns nullopt, and changes nothing, if the patient for whom the files were
// chosen has been closed.
std::optional<LoadForm::Outcome> LoadForm::PutIntoScene(const Files& files, const PatientSession& session)
{
    if (session.HasEnded()) {
        Log("The files were read too late for their patient");
        return {};
    }
    return Finish(files);
}

void LoadForm::ShowOutcome(const Outcome& outcome)
{
    ShowMessageBox("Load Notification", (Describe(outcome) + outcome.remarks).Trim());
}

// Tells the user which files were loaded, and which were not. The text is empty if the remarks say everything.
String LoadForm::Describe(const Outcome& outcome)
{
    const bool hasSuccess = !outcome.success.empty(), hasFailure = !outcome.failure.empty();
    if (hasFailure && hasSuccess)
        return "Part of your work was not loaded successfully, please make sure the filename exists and try again.\n"
               "(Success loading: " +
               outcome.success + ")\n(Failure loading: " + outcome.failure + ")";
    if (hasFailure && outcome.areFailuresExplained)
        return "";
    if (hasFailure)
        return "Your work was not loaded successfully, please make sure the filename exists and try again.\n(" +
               outcome.failure + ")";
    if (hasSuccess)
        return "Your work was loaded successfully.\n(" + outcome.success + ")";
    return "Please selected valid files to load.";
}

}
