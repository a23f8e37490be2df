#include "gui/widgets/CheckBoxGroup.h"

namespace osmara {

// From now on, the other boxes are cleared when this one is switched on. The group must be held by a shared pointer:
// the handler tracks that pointer, and is only called while it exists.
void CheckBoxGroup::Add(const std::shared_ptr<CheckBox>& box)
{
    if (!box)
        return;
    const auto clearOthers = [this](const std::shared_ptr<CheckBox>& sender, bool state) {
        OnBoxChanged(sender, state);
    };
    const std::weak_ptr<CheckBoxGroup> group = weak_from_this();
    box->switchedOn.connect(CheckBox::StateSignal::slot_type(clearOthers).track_foreign(group));
    MutexLock guard(lock);
    boxes.push_back(box);
}

std::vector<std::weak_ptr<CheckBox>> CheckBoxGroup::GetBoxes() const
{
    MutexLock guard(lock);
    return boxes;
}

// Sets the value of the sender, and clears those of all other boxes, without signals. A null sender clears all.
void CheckBoxGroup::OnBoxChanged(const std::shared_ptr<CheckBox>& sender, bool)
{
    for (const auto& weak : GetBoxes())
        if (const auto box = weak.lock())
            box->SetValue(box == sender);   // regardless of `inverted`
}

// Returns the first box that is checked, or null.
std::shared_ptr<CheckBox> CheckBoxGroup::GetSelected() const
{
    for (const auto& weak : GetBoxes())
        if (const auto box = weak.lock(); box && box->GetState())
            return box;
    return nullptr;
}

}
