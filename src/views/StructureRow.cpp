#include "views/StructureRow.h"

#include "document/GLDocument.h"
#include "gui/input/KeyboardState.h"
#include "views/StructureMenu.h"

namespace osmara {

// Deselects all other structures. The name appears as the selected text.
void SelectAndShowName(const std::shared_ptr<Element>& structure)
{
    constexpr bool notify = true, showName = true;
    ElementManager::ClearSelection(notify);
    ElementManager::Select(structure, showName, notify);
}

void DeselectStructures()
{
    constexpr bool notify = true;
    ElementManager::ClearSelection(notify);
}

// Handles a click on a structure in a list. With Shift held, the click shows or hides the structure.
void OpenPageOrToggleShown(const std::shared_ptr<Element>& structure)
{
    if (KeyboardState::IsHeld(Key::Shift))
        ToggleVisibility(structure);
    else if (const auto document = Document.Get(); document && structure)
        document->NavigateToUID(structure->id);
}

void ShowStructureMenu(const std::shared_ptr<Element>& structure)
{
    constexpr bool raise = true;
    if (const auto menu = BuildStructureMenu(structure))   // null without a structure
        menu->Show(raise);
}

// Returns `selectedColor` while the structure is selected, `hiddenColor` if it is hidden or null, and otherwise a
// readable shade of its own colour.
Color StructureNameColor(const Element* structure, const Color& selectedColor, const Color& hiddenColor)
{
    if (!structure)
        return hiddenColor;
    return structure->selected ? selectedColor : structure->NameColor(hiddenColor);
}

}
