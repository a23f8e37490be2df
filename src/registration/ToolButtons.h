#pragma once

#include "gui/FormParts.h"

namespace osmara {

// The buttons that stand in several of the registration forms.

std::shared_ptr<PictureToggleButton> MakePanButton();
std::shared_ptr<PictureButton> MakeZoomInButton();
std::shared_ptr<PictureButton> MakeZoomOutButton();
inline constexpr double ZoomStep = 1.1;
void ZoomKeyViews(double factor);

// Leads to the fit measure. Null unless the command line asks for it.
std::shared_ptr<PictureButton> MakeAutoButton();
void ShowAutoRegistration();

}
