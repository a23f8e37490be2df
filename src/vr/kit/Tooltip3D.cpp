#include "vr/kit/Tooltip3D.h"

#include "structures/ElementManager.h"
#include "vr/VRSettings.h"

namespace osmara {

bool Tooltip3D::IsHidden() const
{
    return ElementManager::GetSelectedText().empty();
}

// Keeps the tooltip in front of the wearer's eyes, above the middle of the view.
void Tooltip3D::OnFrame()
{
    constexpr float marginMetres = 0.02f, distanceMetres = 0.85f;
    text = ElementManager::GetSelectedText();
    SetSize(GetTextSize() + marginMetres);
    const float centreAboveEyes = 0.25f - height;   // metres
    SetTransform(CurrentHeadPose * Translation({0, centreAboveEyes, -distanceMetres}));
}

}
