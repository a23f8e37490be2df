#include "vr/kit/Tooltip3D.h"

#include "structures/ElementManager.h"
#include "vr/VRSettings.h"

namespace osmara {

bool Tooltip3D::IsHidden() const
{
    return ElementManager::GetSelectedText().empty();
}

// Fits the tooltip to the name of the selected structure, and keeps it in front of the wearer's eyes, above the middle
// of the view. All lengths are in metres.
void Tooltip3D::OnFrame()
{
    constexpr float margin = 0.02f, distanceFromEyes = 0.85f;
    text = ElementManager::GetSelectedText();
    SetSize(GetTextSize() + margin);
    const float centreAboveEyes = 0.25f - height;
    SetTransform(CurrentHeadPose * Translation({0, centreAboveEyes, -distanceFromEyes}));
}

}
