#include "gui/forms/FileSetForm.h"

#include "foundation/Log.h"
#include "foundation/Paths.h"
#include "gui/ControlGroup.h"
#include "gui/FormParts.h"
#include "gui/layouts/Layouts.h"
#include "gui/layouts/Spacer.h"
#include "gui/tasks/RunCatchingExceptions.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/Label.h"

namespace osmara {

// Returns where the extension begins: at the end of the path, or in front of another extension, as in "case.info.txt".
// Returns npos if the path doesn't contain it.
static size_t FindExtension(const String& path, const String& extension, size_t searchStart)
{
    const auto isWholeExtension = [&](size_t start) {
        const size_t end = start + extension.size();
        return end == path.size() || path[end] == '.';
    };
    size_t found = path.find(extension, searchStart);
    while (found != String::npos && !isWholeExtension(found))
        found = path.find(extension, found + 1);
    return found;
}

// The files of a set differ only in their extensions. Returns what they have in common, or nullopt if the path contains
// none of these extensions.
std::optional<String> BaseOfFileSet(const String& path, const std::vector<String>& extensions)
{
    const size_t nameStart = path.rfind('\\') + 1;   // without a folder, rfind returns npos, and this becomes 0
    for (const String& extension : extensions)
        if (const size_t found = FindExtension(path, extension, nameStart); found != String::npos)
            return path.substr(0, found);
    return {};
}

// `word` is "Load" or "Save". The layouts made by Connect place the widgets.
FileSetForm::FileSetForm(String name, const String& word, const String& descriptionText,
                         std::vector<std::shared_ptr<PictureButton>> actionButtons)
    : Form(std::move(name), 0, 0, 400, 0, WithCloseBox),
      description(MakeControl<Label>("LabelDescription", 0, 0, 400, descriptionText, Label::Left)),
      typeGroup(MakeControl<VerticalControlGroup>("Group" + word + "Types", 0, 0, 300, 0, ControlGroup::Direct)),
      actionButtons(std::move(actionButtons)), cancelButton(MakeToolButton("ButtonCancel", "Cancel", 178))
{
    StoreText(word + " Selection");
}

// Arranges the form: the description at the top, the types of files below, and the buttons at the right.
void FileSetForm::Connect()
{
    Form::Connect();
    Listen(cancelButton->clicked, [this](auto) { Hide(); });

    const auto buttonColumn = MakeControl<VerticalLayout>();
    for (const auto& button : actionButtons) {
        buttonColumn->AddContent(button);
        buttonColumn->AddContent(DefaultSpacer());
    }
    buttonColumn->AddContent(cancelButton);

    constexpr int spacing = 4;
    const auto layout = MakeControl<VerticalLayout>();
    layout->AddContent(description);
    layout->AddContent(DefaultSpacer());
    layout->AddContent(
        MakeControl<RightPriorityLayout>(MakeControl<FixedWidthLayout>(typeGroup), buttonColumn, spacing));
    SetContent(layout);
}

// Adds a row with a check box for this type of file. `type.box` is made here, and need not be set.
void FileSetForm::AddType(const String& typeName, const String& typeDescription, FileType type)
{
    constexpr bool isInverted = false, isPicture = true, notify = false;
    type.box = MakeControl<CheckBox>("Check", 0, 0, nullptr, isInverted, isPicture);
    type.box->Check(notify);
    constexpr int asWideAsText = 0;
    const auto label = MakeControl<Label>("Name", 0, 0, asWideAsText, typeName, Label::Left);
    label->SetTooltip(typeDescription);
    const auto row = MakeControl<HorizontalLayout>();
    row->AddContent(type.box);
    row->AddContent(DefaultSpacer());
    row->AddContent(label);
    {
        MutexLock guard(lock);
        types.push_back(std::move(type));
    }
    typeGroup->Add(row);
    typeGroup->AddAsChild(DefaultSpacer());
    Relayout();
    CentreInWindow();   // the form has become higher
}

FileSetForm::FileTypes FileSetForm::AllTypes() const
{
    MutexLock guard(lock);
    return types;
}

FileSetForm::FileTypes FileSetForm::SelectedTypes() const
{
    FileTypes selected = AllTypes();
    std::erase_if(selected, [](const FileType& type) { return !type.box->GetState(); });
    return selected;
}

std::optional<String> FileSetForm::FindBase(const String& path, const FileTypes& types)
{
    std::vector<String> extensions;
    for (const FileType& type : types)
        extensions.push_back(type.extension);
    return BaseOfFileSet(path, extensions);
}

FileSetForm::File FileSetForm::Begin(const FileHandler& handler, const String& path)
{
    File file{path};
    RunCatchingExceptions(path, [&] { file.finish = handler(path); });
    return file;
}

// Runs the second step for each file, after Begin has run the first one, and describes what has become of the files. An
// exception counts as a failure.
FileSetForm::Outcome FileSetForm::Finish(const Files& files)
{
    Outcome outcome;
    for (const File& file : files) {
        FileResult result(false, file.finish.reason);   // stays a failure if the first or the second step has failed
        if (file.finish)
            RunCatchingExceptions(file.path, [&] { result = file.finish(); });

        const bool isNewRemark = outcome.remarks.Find(result.remark) == String::npos;   // several files may share one
        if (isNewRemark)
            outcome.remarks += "\n" + result.remark;
        const bool isUnexplainedFailure = !result.isGood && result.remark.empty();
        if (isUnexplainedFailure)
            outcome.areFailuresExplained = false;

        String& fileList = result.isGood ? outcome.success : outcome.failure;
        fileList += (fileList.empty() ? "" : ", ") + PathForDisplay(file.path);
    }
    return outcome;
}

}
