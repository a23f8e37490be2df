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

// Every property of a volume that affects its picture must be stored here. If one is missing, the views keep their old
// picture when it changes.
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

// The state of all volumes in the set, also of the hidden ones. Empty if `set` is null.
ViewState::Set ViewState::ReadState(const std::shared_ptr<VolumeTexture>& set)
{
    if (!set)
        return {};
    Set state{.modelMatrix = set->GetModelMatrix(), .volumes = {}};
    for (const auto& volume : set->GetTextures())
        state.volumes.push_back(ReadState(volume));
    return state;
}

// Everything that affects the picture must be stored: if something is missing, the view keeps its old picture when that
// changes. `viewCamera` is null for a 2D view, which shows the slice through the click position.
ViewState::ViewState(const BodyArea& area, const FrameBufferObject& view, const Camera* viewCamera)
    : framebuffer(view.Framebuffer()), width(view.Width()), height(view.Height()), bodyArea(area.GetNumber()),
      structuresVersion(StructuresVersion), drawingVersion(area.drawing.GetVersion()),
      outlineVersion(area.roiStrokes.GetVersion()), programsVersion(ShaderListVersion + CompiledProgramCount),
      opacity(Settings::GuiOpacity), showsWireframe(WireframeMode), usesGeometryShader(UseGeometryShaders),
      scans(ReadState(area.sceneVolume.Get())),
      overlays(ReadState(area.overlayVolume.Get())), grid{area.GetDeformingGrid()}
{
    settings = *DrawSettings();
    const TemplateMatrices matrices = area.GetDrawnMatrices();
    viewMatrix = matrices.viewMatrix;
    placementMatrix = matrices.placementMatrix;
    orientation = matrices.flatPlane.orientation;
    isStatic = true;
    if (viewCamera)
        StoreCamera(*viewCamera);
    else
        slice = area.GetClickPosition();
    if (settings.EraseMode || settings.DrawingMode)   // the eraser is drawn at the pointer
        eraser = area.GetHoverPosition();
    StoreRayCasting(area);
}

// A headset or the fly mode may move the camera at any time. Such a view is drawn again in every frame.
void ViewState::StoreCamera(const Camera& viewCamera)
{
    const CameraPose pose = viewCamera.Pose();
    isStatic = !pose.UseViewMatrix && !pose.UseProjectionMatrix && !pose.UseBaseMatrix && !pose.FlyMode;
    // These values are only compared. They are stored in a matrix, because a moving camera is stored as its matrix.
    const glm::dmat4 userValues(pose.PanX, pose.PanY, pose.Distance, pose.EyeX, pose.Yaw, pose.Pitch, pose.Roll, 0,
                                pose.YawOffset, pose.PitchOffset, pose.RollOffset, 0, 0, 0, 0, 1);
    cameraValues = isStatic ? userValues : viewCamera.View().ModelView;
    clipSpaceTransform = ClipSpaceTransform;
}

// Stores the settings of the ray casting (see RendererState.h). Add new ones to WithoutRayCasting, too.
void ViewState::StoreRayCasting(const BodyArea& area)
{
    castsRays = VolumeRenderFlag;
    measuresBandFromEye = UseObliqueFlag;
    if (const auto renderer = area.volumeRenderer.Get())
        rayMode = renderer->GetMode();
    const RendererClipState clip = RendererClip.Get();
    if (clip.enabled) {
        clipNormal = clip.normal;
        clipAmount = clip.amount;
    }
}

// For a view in a form, which has some settings of its own. They replace those of the main views, so that the form's
// view isn't drawn again when only a main view changes. `viewCamera` is null for a 2D view.
ViewState::ViewState(const BodyArea& area, const FrameBufferObject& view, const Camera* viewCamera,
                     const FormSettings& formSettings)
    : ViewState(area, view, viewCamera)
{
    orientation = formSettings.plane;
    showStructures = formSettings.showStructures;
    if (formSettings.singleVolume)
        singleVolume = ReadState(formSettings.singleVolume);
    const bool is2D = !viewCamera;
    if (is2D) {
        zoom = area.placement.Get().viewScale;
        // Only the depth of the slice matters, because these views don't follow the click position within its slice.
        const double depthOfSlice = (orientation * slice).z;
        slice = {0, 0, depthOfSlice, 1};
    }
    settings.ViewOffsetX = settings.ViewOffsetY = settings.ViewRoll = settings.ViewZoom = 0;   // of the main 2D view
}

// Sets everything that affects only the ray casting to 0. If two such states are equal, the structures that were drawn
// for one can be used for the other. A setting that is missing here only costs time: the structures are drawn again
// when it changes.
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
