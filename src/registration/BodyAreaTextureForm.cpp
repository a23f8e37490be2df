#include "registration/BodyAreaTextureForm.h"

#include "document/Features.h"
#include "gui/forms/MakeForm.h"
#include "gui/layouts/Layouts.h"
#include "registration/BodyArea3DView.h"
#include "registration/FormConstants.h"

namespace osmara {

BodyAreaTextureForm::BodyAreaTextureForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, HasCloseBox)
{
    resizableLeft = resizableRight = resizableTop = resizableBottom = true;
}

void BodyAreaTextureForm::Connect()
{
    Form::Connect();
    SetText("3D View");
    SetContent(MakeControl<StretchFullLayout>(MakeControl<BodyArea3DView>("TextureControl", 0, 0, 0, 0, "BodyArea")));
}

// Adds the form "3D View", below the form "QEV". That one exists already, because ToolForm lists it first.
void AddSecond3DView(FeatureTable& table)
{
    table.forms[ToolForm::BodyAreaTexture].make = [] {
        const auto formAbove = FindForm(ToolForm::QevTool);
        constexpr int gap = 10, left = 0;
        constexpr int size = 512;   // the user can resize the form
        const int top = (formAbove ? formAbove->Bottom() : 0) + gap;
        return MakeForm(BodyAreaTextureFormInstance, "BodyAreaTextureForm", top, left, size, size);
    };
}

}
