#include "rt/export/ExportRTItem.h"

#include "gui/layouts/Arrange.h"
#include "gui/widgets/Label.h"
#include "rt/FormControls.h"
#include "structures/Element.h"
#include "template/DataSynk.h"
#include "template/touch/StructureSides.h"

namespace osmara {

class ExportRTItem::LinkLabel : public Label {
public:
    explicit LinkLabel(const std::shared_ptr<Element>& newStructure)
        : Label("LabelLink", 0, 0, 0, "", Left), structure(newStructure)
    {
        contextMenuDisabled = true;
        LinkLabel::OnUpdate();
    }

    // Called on the main thread before each frame. The caption names the side that will be exported, and the user may
    // show another side while the form is open.
    void OnUpdate() override
    {
        const auto area = GetOpenBodyArea();
        const String side = area ? SideText(FindShownSides(*area, *structure)) : "";
        const String caption = " " + structure->GetName() + side;   // with a gap to the check box
        const bool isUpToDate = caption == GetFullText();
        if (isUpToDate)
            return;
        constexpr int asWideAsText = 0;
        SetWidth(asWideAsText);
        SetText(caption);
    }

    void OnMouseLeave() override { DeselectStructures(); }   // the row isn't notified when the pointer leaves this part

    void Draw() override
    {
        DrawText(IsMouseOver() ? Color::LightBlue
                               : StructureNameColor(structure.get(), Color::LightBlue, Color::White));
    }

private:
    const std::shared_ptr<Element> structure;
};

// The box is ticked at first, so the user only unticks what should not be exported.
ExportRTItem::ExportRTItem(std::shared_ptr<Element> structure)
    : StructureRow("ExportRTItem"), box(MakePictureCheckBox("Enabled"))
{
    element = std::move(structure);   // StructureRow selects it while the pointer is over the row
    constexpr bool isTicked = true;
    box->SetState(isTicked);
}

void ExportRTItem::Connect()
{
    Panel::Connect();
    SetContent(Row({box, MakeControl<LinkLabel>(element)}));
}

bool ExportRTItem::IsTicked() const
{
    return box->GetState();
}

void ExportRTItem::OnLeftClick(MouseEventArgs& event)
{
    box->OnLeftClick(event);
}

}
