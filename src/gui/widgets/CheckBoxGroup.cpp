#include "gui/widgets/CheckBoxGroup.h"

namespace osmara {

void CheckBoxGroup::Add(const std::shared_ptr<CheckBox>& box)
{
    if (!box)
        return;
    using Slot = CheckBox::StateSignal::slot_type;
    box->switchedOn.connect(Slot([this](const std::shared_ptr<CheckBox>& sender, bool state) {
                                OnBoxChanged(sender, state);
                            }).track_foreign(weak_from_this()));
    MutexLock guard(lock);
    boxes.push_back(box);
}

std::vector<std::weak_ptr<CheckBox>> CheckBoxGroup::GetBoxes() const
{
    MutexLock guard(lock);
    return boxes;
}

void CheckBoxGroup::OnBoxChanged(const std::shared_ptr<CheckBox>& sender, bool)
{
    for (const auto& weak : GetBoxes())
        if (const auto box = weak.lock())
            box->SetValue(box == sender);   // regardless of `inverted`
}

std::shared_ptr<CheckBox> CheckBoxGroup::GetSelected() const
{
    for (const auto& weak : GetBoxes())
        if (const auto box = weak.lock(); box && box->GetState())
            return box;
    return nullptr;
}

}
