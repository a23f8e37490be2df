#pragma once

#include "gl/text/TextMetrics.h"
#include "gui/Drawing.h"
#include "gui/widgets/CheckBox.h"

namespace osmara {

// The buttons of the registration forms all have one size, and some stand in several of them.

template <class Kind = PictureButton>
std::shared_ptr<Kind> MakeToolButton(const char* name, const char* text, int picture, const char* tooltip,
                                     int pressedPicture = 0)
{
    const int line = GuiMetrics().GetLineHeight();
    const auto button =
        MakeControl<Kind>(name, 0, 0, 4 * line, 3 * line, picture, pressedPicture ? pressedPicture : picture, text);
    button->SetTooltip(tooltip);
    return button;
}

std::shared_ptr<PictureToggleButton> MakePanButton();
std::shared_ptr<PictureButton> MakeZoomInButton();
std::shared_ptr<PictureButton> MakeZoomOutButton();
inline constexpr double ZoomStep = 1.1;
void ZoomKeyViews(double factor);

// Leads to the fit measure. Null unless the command line asks for it.
std::shared_ptr<PictureButton> MakeAutoButton();
void ShowAutoRegistration();

}
