#include "template/views/ToolMarker.h"

#include "structures/ElementManager.h"

namespace osmara {

// Makes a new element if the group or the scan has changed.
void ToolMarker::Show(const std::shared_ptr<ElementGroup>& newGroup, const std::shared_ptr<ComplexObject>& mesh,
                      const Color& colour, const std::shared_ptr<const ScanIdentity>& scan)
{
    const bool canReuseElement = group.lock() == newGroup && element->scanIdentity == scan;
    if (!canReuseElement) {
        Remove();
        if (element)
            ElementManager::ForgetToolElement(element->id);
        element = ElementManager::CreateToolElement(name);
        element->scanIdentity = scan;
        group = newGroup;
    }

    element->SetColor(colour);
    element->ClearObject();
    ElementManager::AssignObject(element, mesh);
    const bool isWhole = element->showLeft && element->showRight;
    if (!isWhole) {   // SetVisible would otherwise notify its listeners each time
        constexpr bool onBothHalves = true;
        element->SetVisible(onBothHalves);
    }
    newGroup->AddElement(element);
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
