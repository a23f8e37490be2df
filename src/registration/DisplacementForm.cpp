#include "registration/DisplacementForm.h"

#include "document/Features.h"
#include "foundation/Log.h"
#include "foundation/VectorText.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MakeForm.h"
#include "gui/widgets/Slider.h"
#include "template/DataSynk.h"

namespace osmara {

// The tool behind the button "Deform".
DisplacementForm::DisplacementForm(String name, int top, int left, int width, int height)
    : DeformationForm(
          std::move(name), top, left, width, height,
          {.taskPrefix = "DisplacementForm",
           .title = "Local Deform Tool",
           .gridName = "Deform Grid",
           .clearProgramName = "Deform Clear",
           .messageCaption = "Deform Tool Info",
           .help =
               "Deform Tool is used to make local growth simulation of the template to attempt to visually match "
               "deformations in an image.  The tool works by selecting the center of a lesion and then adjusting the "
               "severity (Mass-Effect) and strength (Infiltration) measures.  It is important to note that in order "
               "for the mouse or other tools to work with the Deform Tool, one must press \"Imprint\" first.  \n"
               "*The Deform Tool and Smudge Tool are not compatible and must be used independently!!!*",
           .positionLabelNames = {"SelectPositionLabel"}})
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

// Called for all mouse events in the views. A click chooses the centre of the lesion, even while the tool is off. The
// centre is stored in template coordinates, so that it stays at the same structure when the views or the template move.
void DisplacementForm::OnPositionSelected(MouseEventArgs& event, const glm::dvec4& positionInView)
{
    const bool isClick = event.type == MouseEventArgs::LeftReleased && !event.wasDragging;
    if (event.handled || !isClick)
        return;
    const auto area = GetOpenBodyArea();
    if (!area)
        return;
    const glm::dvec4 positionInTemplate = area->InverseTransformPoint(positionInView);
    deformPosition.Set(positionInTemplate);
    constexpr size_t onlyLabel = 0;
    ShowPosition(onlyLabel, positionInView);   // the user sees the clicked point in the coordinates of the views
    if (!IsActive())
        return;
    Log(VectorToText("%x\\%y\\%z\\%w", positionInTemplate));
    OnDeform();
    event.handled = true;
}

// Replaces the previous lesion. Before the first click, this only clears the grid.
bool DisplacementForm::ChangeGrid(DeformationGrid& grid)
{
    const auto position = deformPosition.Get();
    return position ? grid.Deform(*position, GetStrength()) : grid.Clear();
}

// Adds the tool "Deform". The scene exists when the function in `sceneListeners` is called, so that the tool can
// connect to its signals.
void AddDeformTool(FeatureTable& table)
{
    table.forms[ToolForm::Displacement].make = [] {
        // Only the initial place: the user can move the form, and its content makes it higher.
        constexpr int left = 100, width = 400, height = 100;
        const int top = GuiHeight() / 2;
        return MakeForm(DisplacementFormInstance, "DisplacementForm", top, left, width, height);
    };
    table.sceneListeners[SceneListener::Displacement] = [] {
        if (const auto form = DisplacementFormInstance.Get())
            form->ListenToScene();
    };
}

}
