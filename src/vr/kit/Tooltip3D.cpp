#include "vr/kit/Tooltip3D.h"

#include "structures/ElementManager.h"
#include "vr/VRSettings.h"

namespace osmara {

bool Tooltip3D::IsHidden() const
{
    return ElementManager::GetSelectedText().empty();
}

void Tooltip3D::OnFrame()
{
    text = ElementManager::GetSelectedText();
    SetSize(GetTextSize() + 0.02f);
    SetTransform(CurrentHeadPose * Translation({0, 0.25f - height, -0.85f}));
}

}
