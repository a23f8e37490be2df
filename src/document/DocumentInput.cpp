// What GLDocument does in every frame, and with mouse events that are sent to it. Events over the scene are normally
// sent directly to the scene, the background control.

#include "devices/Headset.h"
#include "devices/capture/CaptureBase.h"
#include "devices/capture/CaptureModeForm.h"
#include "document/Features.h"
#include "document/GLDocument.h"
#include "foundation/Settings.h"
#include "gl/view/DrawSettings.h"
#include "gui/input/Cursor.h"
#include "gui/tasks/FrameRequest.h"
#include "structures/ElementManager.h"
#include "structures/ElementShaders.h"

namespace osmara {

constexpr bool NotifySelection = true;   // sends the signal that the selected structures have changed

static bool IsInCaptureMode()
{
    const auto form = CaptureModeFormInstance.Get();
    return form && !form->IsHidden();
}

// Whether the picture of the 3D view is needed: by the view itself, or by another form that shows it, too.
static bool Is3DPictureNeeded(const CurrentDrawSettings& settings)
{
    const bool isIn3DPreview = Features.showsPreview3D && Features.showsPreview3D();
    return settings.Show3DView || IsShown(ToolForm::QuadView) || IsShown(ToolForm::BodyAreaTexture) || isIn3DPreview;
}

// Ends the modes in which the mouse draws, if their tool was closed. Runs in each frame, because the user can close a
// tool in many ways.
static void EndModesOfClosedTools(CurrentDrawSettings& settings)
{
    if (!IsShown(ToolForm::DrawTools)) {
        settings.EraseMode = false;
        settings.DrawingMode = false;
    }
    if (!IsShown(ToolForm::QevTool))
        settings.RoiDrawMode = false;   // the loops of the tool "QEV"
}

static void SetHidden(ToolForm tool, bool isHidden)
{
    if (const auto form = FindForm(tool))
        form->hidden = isHidden;
}

// Hides the panels "Key", "Controls" and "Info" while they would cover the quad view, the list of volumes or the image
// of the frame grabber, and shows them otherwise.
static void HideOrShowPanels()
{
    const bool mustHide = IsSceneCovered() || IsInCaptureMode();
    SetHidden(ToolForm::Key, mustHide);
    // In full screen, "Controls" and "Info" are docked, and slide away when they are not used.
    const bool slideAway = Settings::FullScreen;
    if (slideAway)
        return;
    SetHidden(ToolForm::Controls, mustHide);
    SetHidden(ToolForm::Info, mustHide);
}

// Stores the name of the structure under the pointer. GLDocument::DrawStructureName draws it.
static void UpdateStructureName(String& drawnName)
{
    String name = ElementManager::GetSelectedText();
    if (name == drawnName)
        return;
    drawnName = std::move(name);
    RequestFrame();
}

// Makes what structures are drawn with, as soon as that is possible: their shaders, when the shader library exists, and
// a framebuffer as large as the window.
static void PrepareToDrawStructures()
{
    MakeElementShaders();
    GetElementFBO();
}

// Runs in each frame, before drawing.
void GLDocument::OnUpdate()
{
    PrepareToDrawStructures();
    UpdateStructureName(currentStructureName);
    const auto settings = DrawSettings();
    settings->Render3DView = Is3DPictureNeeded(*settings);
    EndModesOfClosedTools(*settings);
    if (const auto grabber = CaptureDevice.Get(); grabber && captureOverlayOn)
        grabber->Update();
    if (!bodyAreaActive)   // the home screen is shown, where HideOrShowPanels must not show the panels
        return;
    if (const auto scene = GetBackgroundControl())
        scene->OnUpdate();
    HideOrShowPanels();
}

// Moves the views to the site of the tumour that the user has chosen with the body area, if any.
void GLDocument::FocusSelectedStructure()
{
    if (Features.focusStructure && TumorModeTargetUID >= 0)
        Features.focusStructure(TumorModeTargetUID);
}

// Calls this handler of the scene, unless another control has handled the event, or the scene is not visible.
void GLDocument::ForwardToScene(MouseEventArgs& event, void (Control::*handler)(MouseEventArgs&))
{
    const auto scene = GetBackgroundControl();
    if (bodyAreaActive && !event.handled && scene && !IsSceneCovered())
        (*scene.*handler)(event);
}

void GLDocument::OnLeftClick(MouseEventArgs& event)
{
    if (!event.wasDragging)
        ForwardToScene(event, &Control::OnLeftClick);
}

void GLDocument::OnRightClick(MouseEventArgs& event)
{
    ForwardToScene(event, &Control::OnRightClick);
}
void GLDocument::OnLeftDrag(MouseEventArgs& event)
{
    ForwardToScene(event, &Control::OnLeftDrag);
}
void GLDocument::OnRightDrag(MouseEventArgs& event)
{
    ForwardToScene(event, &Control::OnRightDrag);
}
void GLDocument::OnMouseWheel(MouseEventArgs& event)
{
    ForwardToScene(event, &Control::OnMouseWheel);
}

// Called when the pointer moves over the document itself. If it isn't over a structure in the scene either, no
// structure stays selected.
void GLDocument::OnMouseMove(MouseEventArgs& event)
{
    SetCursorShape(ArrowCursor);
    if (!bodyAreaActive || event.handled)
        return;
    if (const auto scene = GetBackgroundControl())
        scene->OnMouseMove(event);   // sets `handled` if the pointer is over a structure
    if (!event.handled)
        ElementManager::ClearSelection(NotifySelection);
}

// Called after each mouse event. If nothing has handled the event, the pointer is over no structure. But the structure
// of an open menu stays selected, and so does the one to which a headset's controller points.
void GLDocument::PostMouseEvent(MouseEventArgs& event)
{
    const bool isSelectionNeeded = VRConnection.Get() || CurrentPopup.Get();
    if (!event.handled && bodyAreaActive && !isSelectionNeeded)
        ElementManager::ClearSelection(NotifySelection);
}

}
