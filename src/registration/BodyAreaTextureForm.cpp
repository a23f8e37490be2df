#include "registration/BodyAreaTextureForm.h"

#include "document/Features.h"
#include "gui/forms/MakeForm.h"
#include "gui/layouts/Layouts.h"
#include "registration/BodyArea3DView.h"

namespace osmara {

BodyAreaTextureForm::BodyAreaTextureForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, true)
{
    resizableLeft = resizableRight = resizableTop = resizableBottom = true;
}

void BodyAreaTextureForm::Connect()
{
    Form::Connect();
    SetText("3D View");
    SetContent(MakeControl<StretchFullLayout>(MakeControl<BodyArea3DView>("TextureControl", 0, 0, 0, 0, "BodyArea")));
}

void AddSecond3DView(FeatureTable& table)
{
    table.forms[ToolForm::BodyAreaTexture].make = [] {
        const auto above = FindForm(ToolForm::AreaOfInterest);
        return MakeForm(BodyAreaTextureFormInstance, "BodyAreaTextureForm", (above ? above->Bottom() : 0) + 10, 0, 512,
                        512);
    };
}

}
