#pragma once

#include "foundation/Color.h"

#include <memory>

namespace osmara {

class ComplexObject;
class Element;
class ElementGroup;
struct ScanMark;

// What a tool shows of itself in the scene. The tool keeps it, and may hand it from one body area to the next. Main
// thread.
class ToolMarker {
public:
    explicit ToolMarker(const char* name) : name(name) {}

    // The mesh lies on the scan, or without one in the template.
    void Show(const std::shared_ptr<ElementGroup>& newGroup, const std::shared_ptr<ComplexObject>& mesh,
              const Color& colour, const std::shared_ptr<const ScanMark>& scan = nullptr);
    void Remove();
    std::shared_ptr<Element> GetElement() const { return element; }   // null before it was shown

private:
    const char* const name;
    std::weak_ptr<ElementGroup> group;
    std::shared_ptr<Element> element;   // one for each group and scan
};

}
