#include "views/StructureRow.h"

#include "document/GLDocument.h"
#include "gui/input/KeyboardState.h"
#include "views/StructureMenu.h"

namespace osmara {

void SelectAndShowName(const std::shared_ptr<Element>& structure)
{
    ElementManager::ClearSelection(true);
    ElementManager::Select(structure, true, true);
}

void DeselectStructures()
{
    ElementManager::ClearSelection(true);
}

void OpenPageOrToggleShown(const std::shared_ptr<Element>& structure)
{
    if (KeyboardState::IsHeld(Key::Shift))
        ToggleShown(structure);
    else if (const auto document = Document.Get(); document && structure)
        document->NavigateToUID(structure->id);
}

void ShowStructureMenu(const std::shared_ptr<Element>& structure)
{
    if (const auto menu = BuildStructureMenu(structure))
        menu->Show(true);
}

Color StructureNameColor(const Element* structure, const Color& marked, const Color& plain)
{
    if (structure && structure->selected)
        return marked;
    return structure ? structure->NameColor(plain) : plain;
}

}
