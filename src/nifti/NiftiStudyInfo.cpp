#include "nifti/NiftiStudyInfo.h"

#include "foundation/Paths.h"
#include "gl/text/Font.h"
#include "gui/BindWeak.h"
#include "gui/layouts/Panel.h"
#include "gui/tasks/FrameRequest.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/Button.h"
#include "nifti/NiftiImport.h"
#include "nifti/NiftiRecords.h"
#include "views/VolumeSliceView.h"

namespace osmara {

constexpr int previewSize = 256;

// A slice of a file with a button that imports it. Both are made when it first comes into sight.
class NiftiFilesPreview : public Panel {
public:
    NiftiFilesPreview(String name, std::weak_ptr<NiftiFile> file, std::shared_ptr<int> picturesLeft)
        : Panel(std::move(name), 0, 0, previewSize, previewSize), file(std::move(file)),
          picturesLeft(std::move(picturesLeft))
    {
        drawBorder = false;
    }

    void SetBounds(int newTop, int newLeft, int, int) override { Panel::SetBounds(newTop, newLeft, width, height); }

    void Render() override
    {
        if (!isSetUp) {
            if (--*picturesLeft >= 0)
                SetupControls();
            RequestFrame();
        }
        Panel::Render();
    }

    // What lies below the folder, so the end of a long path counts. On black, to be read on bright images too.
    void DrawOverlay() override
    {
        const auto shown = file.lock();
        if (!shown || !button)
            return;
        constexpr int margin = 5;
        String fileName = ForDisplay(shown->GetName()).Trim('\\');
        if (const int room = width - 2 * margin; GuiFont->GetTextWidth(fileName) > room)
            fileName = GuiFont->FitText(GetFileName(fileName), room);
        GuiFont->DrawTextWithBackground(Color::White, margin, margin, fileName, Color::Black);
    }

    // A click brings the view to the front, where it would cover the button.
    void Update() override
    {
        if (button)
            MoveToListStart(button);
        Panel::Update();
    }

private:
    void SetupControls()
    {
        isSetUp = true;
        const auto shown = file.lock();
        if (!shown)
            return;
        const auto view = MakeControl<WindowedVolumeView>("WindowedVolumeView", 0, 0, previewSize, previewSize);
        view->SetImage(shown->GetImage(), {shown->Lowest(), shown->Highest()});
        constexpr int size = 16, picture = 281;
        button = MakeControl<PictureButton>("ButtonImport", previewSize - size, previewSize - size, size, size, picture,
                                            picture, "");
        button->framed = true;
        const String fileName = ForDisplay(shown->GetName());
        view->SetTooltip(fileName);
        button->SetTooltip(fileName);
        Listen(button->clicked, [this](auto) { NiftiImport::PromptImportMode(file); });
        AddChild(button);
        AddChild(view);
    }

    const std::weak_ptr<NiftiFile> file;
    const std::shared_ptr<int> picturesLeft;
    std::shared_ptr<PictureButton> button;
    bool isSetUp = false;
};

NiftiStudyInfo::NiftiStudyInfo(String name, std::shared_ptr<NiftiCollection> collection)
    : HorizontalControlGroup(std::move(name), 0, 0, 0, previewSize, true), collection(std::move(collection))
{
}

void NiftiStudyInfo::Connect()
{
    Listen(collection->FileAdded, [this](auto) {
        PostToGuiThread("NiftiStudyInfo::OnFileAdded", BindWeak(this, &NiftiStudyInfo::AddNewFiles));
    });
    AddNewFiles();
}

void NiftiStudyInfo::AddNewFiles()
{
    const Batch batch(SharedFromThisAs<ControlGroup>());
    for (const NiftiCollection::Files files = collection->GetFiles(); shownFiles < files.size(); ++shownFiles)
        Add(MakeControl<NiftiFilesPreview>("NiftiFilesPreview", files[shownFiles], picturesLeft));
}

void NiftiStudyInfo::Render()
{
    *picturesLeft = 2;
    HorizontalControlGroup::Render();
}

}
