#include "rt/dose/HistogramLink.h"

#include "document/GLDocument.h"
#include "foundation/Log.h"
#include "gui/Drawing.h"
#include "gui/input/KeyboardState.h"
#include "gui/layouts/Arrange.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/Label.h"
#include "rt/FormControls.h"
#include "rt/dose/DoseVolumeHistogram.h"
#include "rt/dose/VolumeStatisticsForm.h"
#include "structures/ElementManager.h"
#include "views/StructureMenu.h"

namespace osmara {

// The name has the colour of the curve, even while the structure is hidden. All labels are equally wide, so that the
// crosses that remove a row are below one another: the user can remove several rows by clicks at the same place.
class HistogramLink::ChildLabel : public Label {
public:
    ChildLabel(const DoseVolumeHistogram& histogram, const String& text)
        : Label("LabelElementInfo", 0, 0, TextWidth + 8, text, Left), structure(histogram.structure)
    {
        contextMenuDisabled = true;
        SetTooltip(histogram.doseName);
    }

    void OnMouseLeave() override { DeselectStructures(); }   // the row isn't notified when the pointer leaves this part

    void Draw() override
    {
        if (IsMouseOver() || structure->selected) {
            DrawText(Color::LightBlue);
            return;
        }
        const Color colour = structure->colour;
        const bool isGreyInPlot = structure->IsShown() && colour == Color::White;   // white on white is invisible
        DrawText(isGreyInPlot ? Color::Grey : ReadableColor(colour));
    }

private:
    const std::shared_ptr<Element> structure;
};

HistogramLink::HistogramLink(String newName, Histogram newHistogram, std::weak_ptr<VolumeStatisticsForm> newForm,
                             String newCaption)
    : StructureRow(std::move(newName)), histogram(std::move(newHistogram)), form(std::move(newForm)),
      caption(std::move(newCaption)), shownBox(MakePictureCheckBox("BoxSelected"))
{
    element = histogram->structure;
}

// Makes the cross at the end of a row: a click on it removes the histogram. It is a check box, because one that is
// ticked is drawn as a cross.
static std::shared_ptr<CheckBox> MakeRemoveBox()
{
    constexpr int top = 10, left = 10;   // until the layout places it
    Relaxed<bool>* const noBoundVariable = nullptr;
    constexpr bool inverted = false, pictureStyle = false, isTicked = true;
    const auto box = MakeControl<CheckBox>("RemoveCheckbox", top, left, noBoundVariable, inverted, pictureStyle);
    box->SetState(isTicked);
    box->drawBorder = false;
    return box;
}

// Calls this function of the form with the row's histogram. It does so in a task, because the form deletes its rows
// when the list changes, and a row must not be deleted inside its own handler.
void HistogramLink::PostToForm(const char* task, void (VolumeStatisticsForm::*function)(const Histogram&)) const
{
    PostToGuiThread(task, [function, weakForm = form, histogram = histogram] {
        if (const auto statistics = weakForm.lock())
            (*statistics.*function)(histogram);
    });
}

void HistogramLink::Connect()
{
    Panel::Connect();
    const auto removeBox = MakeRemoveBox();
    Listen(shownBox->changed, [this](auto, bool) {
        PostToForm("VolumeStatisticsForm::ShowStatistics", &VolumeStatisticsForm::ShowStatistics);
    });
    Listen(removeBox->changed, [this](auto, bool) {
        PostToForm("VolumeStatisticsForm::RemoveHistogram", &VolumeStatisticsForm::RemoveHistogram);
    });
    SetContent(Row({shownBox, MakeControl<ChildLabel>(*histogram, caption),
                    MakeControl<AlignLayout>(AlignLayout::CentreVertically, removeBox)}));
}

void HistogramLink::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    ListRow::SetBounds(newTop, newLeft + 2, newWidth - 4, newHeight);
}

void HistogramLink::OnUpdate()
{
    const auto living = form.lock();
    shownBox->SetState(living && living->GetShownHistogram() == histogram);
}

// Selects the structure while the pointer is over its row. This highlights the curve and the name in this form, and
// also shows the name in the form "Key".
void HistogramLink::OnMouseMove(MouseEventArgs& event)
{
    if (event.handled)
        return;
    event.handled = true;
    SetCursorShape(ArrowCursor);
    // OnMouseEnter of the base class has selected the structure, but without showing its name.
    const bool isNameShown = element->selected && ElementManager::GetSelectedText() == element->GetName();
    if (!isNameShown)
        SelectAndShowName(element);
}

// Alt changes the structure's colour, Shift shows or hides it, and Ctrl opens its page.
void HistogramLink::OnLeftClick(MouseEventArgs& event)
{
    if (event.handled)
        return;
    event.handled = true;
    SelectAndShowName(element);
    if (KeyboardState::IsHeld(Key::Alt)) {
        PickColour(element->colour, {element});
        return;
    }
    if (KeyboardState::IsHeld(Key::Shift)) {
        ToggleVisibility(element);
        return;
    }
    const auto document = Document.Get();
    const bool hasPage = element->id > 0;   // only the template's structures
    if (document && KeyboardState::IsHeld(Key::Ctrl) && hasPage) {
        Log("Info Item: Info Item Clicked - URL=" + String(element->id));
        document->NavigateToUID(element->id);
    }
}

}
