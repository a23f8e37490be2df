#include "registration/ToolButtons.h"

#include "document/Features.h"
#include "foundation/Settings.h"
#include "registration/FormConstants.h"
#include "template/DataSynk.h"

namespace osmara {

std::shared_ptr<PictureToggleButton> MakePanButton()
{
    return MakeToolButton<PictureToggleButton>("ButtonPanMode", "Translate", Icon::Move,
                                               "Toggles the ability to pan the views to center them.");
}

std::shared_ptr<PictureButton> MakeZoomInButton()
{
    return MakeToolButton("ButtonZoomIn", "Zoom In", Icon::ZoomIn, "Zoom in the views.");
}

std::shared_ptr<PictureButton> MakeZoomOutButton()
{
    return MakeToolButton("ButtonZoomOut", "Zoom Out", Icon::ZoomOut, "Zoom out the views.");
}

void ZoomKeyViews(double factor)
{
    if (const auto area = GetOpenBodyArea())
        area->placement.Change([&](TemplatePlacement& placement) { placement.viewScale *= factor; });
}

namespace {

// The button "Auto" can't be used while there is no form to open.
class AutoButton : public PictureButton {
public:
    using PictureButton::PictureButton;
    void Connect() override
    {
        Listen(clicked, [this](auto) { OnClicked(); });
    }
    void OnUpdate() override { disabled = !FindForm(ToolForm::AutoRegistration); }

private:
    void OnClicked() { ShowAutoRegistration(); }
};

}

// Makes the button that opens the form which measures how well a structure fits the scan. Returns null unless the
// program was started with the option --reg.
std::shared_ptr<PictureButton> MakeAutoButton()
{
    if (!Settings::SemiAutoRegistration)
        return nullptr;
    return MakeToolButton<AutoButton>("ButtonAutoRegister", "Auto", Icon::Automatic,
                                      "Attempt to auto-register with the scans.");
}

void ShowAutoRegistration()
{
    if (const auto form = FindForm(ToolForm::AutoRegistration))
        form->Show(InFront);
}

}
