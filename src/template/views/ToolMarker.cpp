#include "template/views/ToolMarker.h"

#include "structures/ElementManager.h"

namespace osmara {

// An element belongs to one group and one scan for as long as it exists.
void ToolMarker::ReplaceElement(const std::shared_ptr<ElementGroup>& newGroup,
                                const std::shared_ptr<const ScanIdentity>& scan)
{
    Remove();
    if (element)
        ElementManager::RemoveToolElement(element->id);
    element = ElementManager::CreateToolElement(name);
    element->scanIdentity = scan;
    group = newGroup;
}

// Replaces the mesh that was shown before, also if it was in another group or belonged to another scan.
void ToolMarker::Show(const std::shared_ptr<ElementGroup>& newGroup, const std::shared_ptr<ComplexObject>& mesh,
                      const Color& colour, const std::shared_ptr<const ScanIdentity>& scan)
{
    const bool canReuseElement = element && group.lock() == newGroup && element->scanIdentity == scan;
    if (!canReuseElement)
        ReplaceElement(newGroup, scan);

    element->SetColor(colour);
    element->ClearObject();
    ElementManager::AssignObject(element, mesh);
    const bool isWhole = element->showLeft && element->showRight;
    if (!isWhole) {   // SetVisible would otherwise notify its listeners each time
        constexpr bool onBothHalves = true;
        element->SetVisible(onBothHalves);
    }
    newGroup->AddElement(element);   // Remove may have taken it out
}

// Keeps the element for the next call of Show.
void ToolMarker::Remove()
{
    if (!element)
        return;
    element->ClearObject();
    if (const auto formerGroup = group.lock())
        formerGroup->RemoveElement(element);
}

}
