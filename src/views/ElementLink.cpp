#include "views/ElementLink.h"

#include "document/GLDocument.h"
#include "structures/ElementManager.h"

namespace osmara {

ElementLink::ElementLink(String, int top, int left, int width) : StructureRow(top, left, width, "")
{
    indented = false;
    deselectsOnLeave = false;
}

void ElementLink::SetElementId(int32_t id)
{
    constexpr bool create = false;   // null for an entry that is no structure
    elementId = id;
    element = ElementManager::GetElement(id, create);
}

bool ElementLink::HitTest(const MouseEventArgs& event) const
{
    return !disabled && Control::HitTest(event);
}

void ElementLink::Draw()
{
    DrawText(IsMouseOver() ? Color::White : StructureNameColor(element.get(), Color::White, Color::LightBlue));
}

void ElementLink::OnMouseEnter()
{
    StructureRow::OnMouseEnter();
    SetCursorShape(HelpCursor);
}

// Entries of the hierarchy that are no structures only have a page.
void ElementLink::OnLeftClick(MouseEventArgs& event)
{
    if (element) {
        StructureRow::OnLeftClick(event);
        return;
    }
    if (event.handled)
        return;
    if (const auto document = Document.Get())
        document->NavigateToUID(elementId);
    event.handled = true;
}

}
