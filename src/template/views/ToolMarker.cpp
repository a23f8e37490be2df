#include "template/views/ToolMarker.h"

#include "structures/ElementManager.h"

namespace osmara {

void ToolMarker::Show(const std::shared_ptr<ElementGroup>& newGroup, const std::shared_ptr<ComplexObject>& mesh,
                      const Color& colour, const std::shared_ptr<const ScanIdentity>& scan)
{
    if (group.lock() != newGroup || element->scanIdentity != scan) {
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
    if (!element->showLeft || !element->showRight)
        element->SetVisible(true, true, true, true);
    newGroup->AddElement(element);
}

void ToolMarker::Remove()
{
    if (!element)
        return;
    element->ClearObject();
    if (const auto former = group.lock())
        former->RemoveElement(element);
}

}
