#include "findings/LogicBox.h"

#include "structures/ElementManager.h"

namespace osmara {

SearchBox::Rows LogicBox::FindRows(const StructureIndex& index, const String& typed, int maxRows) const
{
    return FindSuggestions(index, typed, maxRows, {.findsIds = false, .showsAliases = false});
}

// Called when the user presses Enter or chooses a structure from the list. A text without a chosen structure is
// searched for in all names.
void LogicBox::Submit()
{
    constexpr int nothingChosen = 0;
    const int structureId = ChosenId();
    if (structureId == nothingChosen) {
        SearchAllNames();
        return;
    }
    constexpr bool createIfMissing = false, onBothHalves = true;
    ElementManager::SetVisible(ElementManager::GetElement(structureId, createIfMissing), onBothHalves);
    Reset();
}

}
