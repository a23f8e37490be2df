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

// The base class handles the click if the link has a structure. Other entries of the hierarchy only have a page, which
// this opens.
void ElementLink::OnLeftClick(MouseEventArgs& event)
{
    StructureRow::OnLeftClick(event);
    if (event.handled)
        return;
    if (const auto document = Document.Get())
        document->NavigateToUID(elementId);
    event.handled = true;
}

}
