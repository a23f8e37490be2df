#include "findings/LogicBox.h"

#include "structures/ElementManager.h"

namespace osmara {

SearchBox::Rows LogicBox::FindRows(const StructureIndex& index, const String& typed, int maxRows) const
{
    return FindSuggestions(index, typed, maxRows, {.findsIds = false, .showsAliases = false});
}

void LogicBox::Submit()
{
    const int id = ChosenId();
    if (id == 0) {
        SearchAllNames();
        return;
    }
    ElementManager::SetVisible(ElementManager::GetElement(id, false), true, true, true, true, true);
    Reset();
}

}
