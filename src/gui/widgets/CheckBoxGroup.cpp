#include "gui/widgets/CheckBoxGroup.h"

namespace osmara {

// From now on, the other boxes are cleared when this one is switched on. The handler is only called while the group
// exists, and never if the group isn't held by a shared pointer.
void CheckBoxGroup::Add(const std::shared_ptr<CheckBox>& box)
{
    if (!box)
        return;
    const auto clearOthers = [this](const std::shared_ptr<CheckBox>& sender, bool state) {
        OnBoxChanged(sender, state);
    };
    box->switchedOn.connect(CheckBox::StateSignal::slot_type(clearOthers).track_foreign(weak_from_this()));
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
