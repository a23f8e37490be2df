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

constexpr int fileSetFormWidth = 400, fileTypeGroupWidth = 300;   // GUI pixels
constexpr int cancelButtonPicture = 178;                          // its number in the program's resources

// The common part of LoadForm and SaveForm. `word` is "Load" or "Save", as in the title and in the name of the group
// that contains the types of files. Connect places the widgets.
FileSetForm::FileSetForm(String name, const String& word, const String& descriptionText)
    : Form(std::move(name), 0, 0, fileSetFormWidth, 0, WithCloseBox),
      description(MakeControl<Label>("LabelDescription", 0, 0, fileSetFormWidth, descriptionText, Label::Left)),
      typeGroup(MakeControl<VerticalControlGroup>("Group" + word + "Types", 0, 0, fileTypeGroupWidth, 0,
                                                  ControlGroup::Direct)),
      cancelButton(MakeToolButton("ButtonCancel", "Cancel", cancelButtonPicture))
{
    StoreText(word + " Selection");
}

// Arranges the form: the description at the top, the types of files below, and the buttons at the right.
void FileSetForm::Connect()
{
    Form::Connect();
    Listen(cancelButton->clicked, [this](auto) { Hide(); });

    const auto buttonColumn = MakeControl<VerticalLayout>();
    for (const auto& button : ActionButtons()) {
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

// A row with the check box of a type of file and the type's name, whose tooltip describes it.
static std::shared_ptr<Control> MakeTypeRow(const std::shared_ptr<CheckBox>& box, const String& typeName,
                                            const String& typeDescription)
{
    constexpr int top = 0, left = 0, asWideAsText = 0;
    const auto label = MakeControl<Label>("Name", top, left, asWideAsText, typeName, Label::Left);
    label->SetTooltip(typeDescription);
    const auto row = MakeControl<HorizontalLayout>();
    row->AddContent(box);
    row->AddContent(DefaultSpacer());
    row->AddContent(label);
    return row;
}

// Adds a type of file that the user can load or save. This makes `type.box`, its check box, which is ticked at first.
void FileSetForm::AddType(const String& typeName, const String& typeDescription, FileType type)
{
    constexpr bool isInverted = false, isPicture = true, notify = false;
    type.box = MakeControl<CheckBox>("Check", 0, 0, nullptr, isInverted, isPicture);
    type.box->Check(notify);
    const auto row = MakeTypeRow(type.box, typeName, typeDescription);
    {
        MutexLock guard(lock);   // the mouse input thread reads the types when the user presses a button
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

// Returns the path without its extension, which all files of a set have in common. Returns nullopt if the path has the
// extension of none of these types.
std::optional<String> FileSetForm::FindBase(const String& path, const FileTypes& types)
{
    std::vector<String> extensions;
    for (const FileType& type : types)
        extensions.push_back(type.extension);
    return BaseOfFileSet(path, extensions);
}

FileSetForm::File FileSetForm::RunFirstStep(const FileHandler& handler, const String& path)
{
    File file{path};
    RunCatchingExceptions(path, [&] { file.finish = handler(path); });
    return file;
}

// Runs the second step of loading or saving a file, `finish`, which the first step has returned. It is empty if the
// first step has failed, and an exception counts as a failure, too.
static FileResult FinishFile(const String& path, const FileStep& finish)
{
    if (!finish)
        return {false, finish.reason};
    FileResult result(false);   // remains if there is an exception
    RunCatchingExceptions(path, [&] { result = finish(); });
    return result;
}

// Adds the file to the texts for the user.
void FileSetForm::Outcome::Add(const String& path, const FileResult& result)
{
    String& fileList = result.isGood ? success : failure;
    fileList += (fileList.empty() ? "" : ", ") + PathForDisplay(path);

    const bool isNewRemark = remarks.Find(result.remark) == String::npos;   // several files may have the same remark
    if (isNewRemark)
        remarks += "\n" + result.remark;
    if (!result.isGood && result.remark.empty())
        areFailuresExplained = false;
}

// Runs the second step of loading or saving for each of these files.
FileSetForm::Outcome FileSetForm::Finish(const Files& files)
{
    Outcome outcome;
    for (const File& file : files)
        outcome.Add(file.path, FinishFile(file.path, file.finish));
    return outcome;
}

}
