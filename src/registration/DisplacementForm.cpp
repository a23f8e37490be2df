#include "registration/DisplacementForm.h"

#include "document/Features.h"
#include "foundation/Log.h"
#include "foundation/VectorText.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MakeForm.h"
#include "gui/widgets/Slider.h"
#include "template/DataSynk.h"

namespace osmara {

DisplacementForm::DisplacementForm(String name, int top, int left, int width, int height)
    : DeformationForm(
          std::move(name), top, left, width, height,
          {"DisplacementForm",
           "Local Deform Tool",
           "Deform Grid",
           "Deform Clear",
           "Deform Tool Info",
           "Deform Tool is used to make local growth simulation of the template to attempt to visually match "
           "deformations in an image.  The tool works by selecting the center of a lesion and then adjusting the "
           "severity (Mass-Effect) and strength (Infiltration) measures.  It is important to note that in order "
           "for the mouse or other tools to work with the Deform Tool, one must press \"Imprint\" first.  \n"
           "*The Deform Tool and Smudge Tool are not compatible and must be used independently!!!*",
           {"SelectPositionLabel"}})
{
}

void DisplacementForm::Connect()
{
    DeformationForm::Connect();
    for (const auto& slider : {massEffect, infiltration})
        Listen(slider->valueChanged, [this](auto, float) { OnDeform(); });
}

void DisplacementForm::ListenToScene()
{
    if (const auto scene = DataSynkInstance.Get())
        Listen(scene->ToolPositionSignal,
               [this](MouseEventArgs& event, const glm::dvec4& position) { OnPositionSelected(event, position); });
}

void DisplacementForm::OnPositionSelected(MouseEventArgs& event, const glm::dvec4& positionInView)
{
    if (event.handled || event.type != MouseEventArgs::LeftReleased || event.wasDragging)
        return;
    const auto area = GetOpenBodyArea();
    if (!area)
        return;
    const glm::dvec4 inTemplate = area->InverseTransformPoint(positionInView);
    deformPosition.Set(inTemplate);
    ShowPosition(0, positionInView);
    if (!IsActive())
        return;
    Log(VectorToText("%x\\%y\\%z\\%w", inTemplate));
    OnDeform();
    event.handled = true;
}

bool DisplacementForm::RunPendingPass(DeformationGrid& grid)
{
    const auto position = deformPosition.Get();
    return position ? grid.Deform(*position, GetStrength()) : grid.Clear();
}

void AddDeformTool(FeatureTable& table)
{
    table.forms[ToolForm::Displacement].make = [] {
        return MakeForm(DisplacementFormInstance, "DisplacementForm", GuiHeight() / 2, 100, 400, 100);
    };
    table.sceneListeners[SceneListener::Displacement] = [] {
        if (const auto form = DisplacementFormInstance.Get())
            form->ListenToScene();
    };
}

}
