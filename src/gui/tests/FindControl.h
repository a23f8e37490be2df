#pragma once

#include "gui/Control.h"

namespace osmara {

// Returns all controls of that kind in a tree, or only those with the given name. Each control comes before its
// children, and the child in front comes before its siblings.
template <class Kind = Control>
std::vector<std::shared_ptr<Kind>> FindControls(const std::shared_ptr<Control>& top, const String& name = {})
{
    std::vector<std::shared_ptr<Kind>> found;
    if (const auto control = std::dynamic_pointer_cast<Kind>(top); control && (name.empty() || top->name == name))
        found.push_back(control);
    for (const auto& child : top->GetChildren())
        for (const auto& below : FindControls<Kind>(child, name))
            found.push_back(below);
    return found;
}

// Returns the control with that name. If there are several, it is the one with the fewest parents; if none, null.
inline std::shared_ptr<Control> FindControl(const std::shared_ptr<Control>& top, const String& name)
{
    std::vector<std::shared_ptr<Control>> waiting{top};
    for (size_t i = 0; i < waiting.size(); ++i) {
        if (waiting[i]->name == name)
            return waiting[i];
        for (const auto& child : waiting[i]->GetChildren())
            waiting.push_back(child);
    }
    return nullptr;
}

}
