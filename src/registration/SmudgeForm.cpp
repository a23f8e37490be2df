#include "registration/SmudgeForm.h"

#include "document/Features.h"
#include "foundation/Log.h"
#include "foundation/VectorText.h"
#include "gui/HeadControl.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MakeForm.h"
#include "template/DataSynk.h"

namespace osmara {

// The tool behind the button "Smudge".
SmudgeForm::SmudgeForm(String name, int top, int left, int width, int height)
    : DeformationForm(
          std::move(name), top, left, width, height,
          {.taskPrefix = "SmudgeForm",
           .title = "Smudge Tool",
           .gridName = "Smudge Grid",
           .clearProgramName = "Smuge Clear",   // the shader editor lists it with this spelling
           .messageCaption = "Smudge Tool Info",
           .help =
               "Smudge Tool is used to make fine-grained modifications to the registration of the template to the "
               "image.  The tool works by selecting severity (Amplitude) and strength (Infiltration) measures and "
               "then dragging the mouse to push the template in the desired direction.  Deformation depends on how "
               "fast the mouse is dragged and the setting of the sliders. It is important to note that in order for "
               "the mouse or other tools to work with the Smudge Tool, one must press \"Imprint\" first.  \n"
               "*The Smudge Tool and Deform Tool are not compatible and must be used independently!!!*",
           .positionLabelNames = {"PreviousPositionLabel", "CurrentPositionLabel"}})
{
}

void SmudgeForm::ListenToScene()
{
    if (const auto scene = DataSynkInstance.Get())
        Listen(scene->SmudgePositionSignal,
               [this](MouseEventArgs& event, const glm::dvec4& position) { OnSmudgeDrag(event, position); });
}

static bool IsLeftButtonUsed(const MouseEventArgs& event)
{
    return event.leftDown || event.leftChanged;
}

// Whether a new stroke begins between these events. The slice views report the press of the button, as an event of the
// type Move. The 3D view doesn't, so there the first drag event begins the stroke.
static bool BeginsStroke(const MouseEventArgs& last, const MouseEventArgs& event)
{
    const bool isPress = event.leftDown && event.leftChanged;
    const bool wasPress = last.type == MouseEventArgs::Move;
    return IsLeftButtonUsed(event) && (isPress || !last.leftDown || (event.dragStart && !wasPress));
}

static bool IsDrag(const MouseEventArgs& event)
{
    const bool hasMoved = event.dx != 0 || event.dy != 0;
    return IsLeftButtonUsed(event) && hasMoved;
}

// Called for all mouse events in the views, also for those of the headset, which has an input thread of its own. Only
// stores how the mouse pushes the template: the main thread then deforms it, in ChangeGrid.
void SmudgeForm::OnSmudgeDrag(MouseEventArgs& event, const glm::dvec4& positionInView)
{
    const auto area = GetOpenBodyArea();
    if (!area)
        return;
    const glm::dvec4 positionInTemplate = area->InverseTransformPoint(positionInView);
    const Push movement = FollowMouse(positionInTemplate, event);
    ShowMovement(movement);
    if (event.handled || !IsActive())
        return;
    event.handled = true;
    if (!IsDrag(event))
        return;
    Log(VectorToText("%x\\%y\\%z\\%w", positionInTemplate));
    if (movement.from != movement.to)
        pendingPushes.Change([&](std::vector<Push>& pushes) { pushes.push_back(movement); });
    PostGridChange("PerformSmudge");
}

// Returns the movement of the mouse since the last event. It has no length if a new stroke begins here.
Push SmudgeForm::FollowMouse(const glm::dvec3& positionInTemplate, const MouseEventArgs& event)
{
    const MouseState last = mouse.Get();
    mouse.Set({.position = positionInTemplate, .lastEvent = event, .isMouse = LastGuiMouseEvent().leftDown});
    const bool beginsStroke = BeginsStroke(last.lastEvent, event);
    return {.from = beginsStroke ? positionInTemplate : last.position, .to = positionInTemplate};
}

void SmudgeForm::ShowMovement(const Push& movement)
{
    constexpr size_t previousPositionLabel = 0, currentPositionLabel = 1;   // in the order of the constructor
    ShowPosition(previousPositionLabel, movement.from);
    ShowPosition(currentPositionLabel, movement.to);
}

// Called in each frame. Ends the stroke if the mouse button was released where this tool isn't notified. Otherwise the
// next stroke would continue it, and also push the template from the end of the one to the start of the other.
void SmudgeForm::OnUpdate()
{
    const MouseEventArgs lastEvent = LastGuiMouseEvent();
    const bool isButtonReleased = !lastEvent.leftDown && !lastEvent.leftChanged;
    mouse.Change([&](MouseState& current) {
        if (current.isMouse && isButtonReleased)
            current.lastEvent.leftDown = false;
    });
    DeformationForm::OnUpdate();
}

// Adds the pushes since the last call to the deformation.
bool SmudgeForm::ChangeGrid(DeformationGrid& grid)
{
    std::vector<Push> movements;
    pendingPushes.Change([&](std::vector<Push>& pushes) { movements.swap(pushes); });
    return grid.Smudge(JoinPushes(movements), GetStrength());
}

void SmudgeForm::ClearMousePositions()
{
    mouse.Set({});
    pendingPushes.Set({});
}

// Adds the tool "Smudge". The scene exists when the function in `sceneListeners` is called, so that the tool can
// connect to its signals.
void AddSmudgeTool(FeatureTable& table)
{
    table.forms[ToolForm::Smudge].make = [] {
        // Only the initial place: the user can move the form, and its content makes it higher.
        constexpr int left = 600, width = 400, height = 100;
        const int top = GuiHeight() / 2;
        return MakeForm(SmudgeFormInstance, "SmudgeForm", top, left, width, height);
    };
    table.sceneListeners[SceneListener::Smudge] = [] {
        if (const auto form = SmudgeFormInstance.Get())
            form->ListenToScene();
    };
}

}
