#include "template/views/ViewState.h"

#include "foundation/Settings.h"
#include "gl/shaders/ShaderManager.h"
#include "gl/textures/FrameBufferObject.h"
#include "gl/view/Camera.h"
#include "gui/Projection.h"
#include "structures/Element.h"
#include "template/BodyArea.h"
#include "volume/VolumeRenderer.h"
#include "volume/VolumeTexture.h"

namespace osmara {

ViewState::Volume ViewState::ReadState(const std::shared_ptr<BasicVolumeTexture>& volume)
{
    return {.identity = {volume},
            .hidden = volume->hidden,
            .uploaded = volume->IsUploaded(),
            .kind = volume->shaderKind,
            .threshold = volume->threshold,
            .band = volume->band,
            .lower = volume->GetLower(),
            .upper = volume->GetUpper(),
            .colour = volume->GetBaseColor(),
            .tableVersion = volume->GetTableVersion(),
            .modelMatrix = volume->GetModelMatrix()};
}

ViewState::Set ViewState::ReadState(const std::shared_ptr<VolumeTexture>& set)
{
    Set state;
    if (!set)
        return state;
    state.modelMatrix = set->GetModelMatrix();
    for (const auto& volume : set->GetTextures())
        state.volumes.push_back(ReadState(volume));
    return state;
}

// `viewCamera` is null for a 2D view, which shows the slice through the click position.
ViewState::ViewState(const BodyArea& area, const FrameBufferObject& view, const Camera* viewCamera)
    : framebuffer(view.Framebuffer()), width(view.Width()), height(view.Height()), bodyArea(area.GetNumber()),
      structuresVersion(StructuresVersion), drawingVersion(area.drawing.GetVersion()),
      outlineVersion(area.roiStrokes.GetVersion()), programsVersion(ShaderListVersion + CompiledProgramCount),
      opacity(Settings::GuiOpacity), showsWireframe(WireframeMode), usesGeometryShader(UseGeometryShaders),
      castsRays(VolumeRenderFlag), measuresBandFromEye(UseObliqueFlag), scans(ReadState(area.sceneVolume.Get())),
      overlays(ReadState(area.overlayVolume.Get())), grid{area.GetDeformingGrid()}
{
    settings = *DrawSettings();
    const TemplateMatrices matrices = area.GetDrawnMatrices();
    viewMatrix = matrices.viewMatrix;
    placementMatrix = matrices.placementMatrix;
    orientation = matrices.flatPlane.orientation;

    if (viewCamera) {
        const CameraPose pose = viewCamera->Pose();
        // The values that the user changes, in a matrix because `camera` is one.
        const glm::dmat4 poseValues(pose.PanX, pose.PanY, pose.Distance, pose.EyeX, pose.Yaw, pose.Pitch, pose.Roll, 0,
                                    pose.YawOffset, pose.PitchOffset, pose.RollOffset, 0, 0, 0, 0, 1);
        // A headset or the fly mode may move the camera in every frame.
        const bool movesByItself = pose.UseViewMatrix || pose.UseProjectionMatrix || pose.UseBaseMatrix || pose.FlyMode;
        camera = movesByItself ? viewCamera->View().ModelView : poseValues;
        isStatic = !movesByItself;
        clipSpaceTransform = ClipSpaceTransform;
    } else {
        slice = area.GetClickPosition();
        isStatic = true;
    }
    if (settings.EraseMode || settings.DrawingMode)   // the eraser is drawn at the pointer
        eraser = area.GetHoverPosition();

    if (const auto renderer = area.volumeRenderer.Get())
        rayMode = renderer->GetMode();
    const RendererClipState clip = RendererClip.Get();
    if (clip.enabled) {
        clipNormal = clip.normal;
        clipAmount = clip.amount;
    }
}

// For a view in a form. `viewCamera` is null for a 2D view.
ViewState::ViewState(const BodyArea& area, const FrameBufferObject& view, const Camera* viewCamera,
                     const FormSettings& choices)
    : ViewState(area, view, viewCamera)
{
    orientation = choices.plane;
    showStructures = choices.showStructures;
    if (choices.singleVolume)
        singleVolume = ReadState(choices.singleVolume);
    if (!viewCamera) {
        zoom = area.placement.Get().viewScale;
        // Only the depth of the slice matters, because these views don't follow the click position within its slice.
        slice = {0, 0, (orientation * slice).z, 1};
    }
    // These settings apply only to the main 2D view.
    settings.ViewOffsetX = settings.ViewOffsetY = settings.ViewRoll = settings.ViewZoom = 0;
}

// Sets everything that only affects the ray casting to 0. If two such states are equal, the structures that were drawn
// for one can be used for the other.
ViewState ViewState::WithoutRayCasting() const
{
    ViewState state = *this;
    for (Volume& scan : state.scans.volumes) {
        scan.threshold = scan.band = scan.lower = scan.upper = 0;
        scan.tableVersion = 0;
    }
    state.measuresBandFromEye = false;
    state.rayMode = 0;
    state.clipNormal = state.clipAmount = glm::dvec4(0);
    return state;
}

}
