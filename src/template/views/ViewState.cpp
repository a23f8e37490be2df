#include "template/views/ViewState.h"

#include "foundation/Settings.h"
#include "gl/shaders/ShaderManager.h"
#include "gl/textures/FrameBufferObject.h"
#include "gl/view/Orbit.h"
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
            .colour = volume->GetBaseColor(),
            .modelMatrix = volume->GetModelMatrix(),
            .values = {.threshold = volume->threshold,
                       .band = volume->band,
                       .lower = volume->GetLower(),
                       .upper = volume->GetUpper(),
                       .tableVersion = volume->GetTableVersion()}};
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

ViewState::RayCasting ViewState::ReadRayCasting(const BodyArea& area)
{
    const auto renderer = area.volumeRenderer.Get();
    const RendererClipState clip = RendererClip.Get();
    return {.mode = renderer ? renderer->GetMode() : 0,
            .measuresBandFromEye = UseObliqueFlag,
            .clip = clip.enabled ? clip : RendererClipState()};
}

// Everything that affects the picture must be stored: if something is missing, the view keeps its old picture when that
// changes.
ViewState::ViewState(const BodyArea& area, const std::shared_ptr<const FrameBufferObject>& view, const Choices& choices)
    : framebuffer{view}, settings(*DrawSettings()), transform(choices.transform),
      clipSpaceTransform(choices.clipSpaceTransform), eraser(area.FindEraser()), bodyArea(area.GetNumber()),
      structuresVersion(StructuresVersion), drawingVersion(area.drawing.GetVersion()),
      outlineVersion(area.roiStrokes.GetVersion()), programsVersion(ShaderListVersion + CompiledProgramCount),
      opacity(Settings::GuiOpacity), showsWireframe(WireframeMode), usesGeometryShader(UseGeometryShaders),
      castsRays(VolumeRenderFlag), rayCasting(ReadRayCasting(area)), scans(ReadState(area.sceneVolume.Get())),
      overlays(ReadState(area.overlayVolume.Get())), grid{area.GetDeformingGrid()},
      showStructures(choices.showStructures)
{
    const TemplateMatrices matrices = area.GetDrawnMatrices();
    viewMatrix = matrices.viewMatrix;
    placementMatrix = matrices.placementMatrix;
    if (choices.singleVolume)
        singleVolume = ReadState(choices.singleVolume);
    // These place the main 2D view. Its `transform` contains them, and the other views don't depend on them.
    settings.ViewOffsetX = settings.ViewOffsetY = settings.ViewRoll = settings.ViewZoom = 0;

    if (!choices.camera) {
        depthOfSlice = (transform * area.GetClickPosition()).z;   // where in the slice the point is makes no difference
        return;
    }
    // A headset or the fly mode may move the camera at any time. Such a view is drawn again in every frame.
    const CameraPose pose = choices.camera->Pose();
    isStatic = !pose.UseViewMatrix && !pose.UseProjectionMatrix && !pose.UseBaseMatrix && !pose.FlyMode;
    cameraTransform = OrbitMatrix(pose, matrices.orbitCentre);
}

// Leaves out everything that affects only the ray casting. If two such states are equal, the structures that were drawn
// for one can be used for the other.
ViewState ViewState::WithoutRayCasting() const
{
    ViewState state = *this;
    state.rayCasting = {};
    for (Volume& scan : state.scans.volumes)
        scan.values = {};
    if (state.singleVolume)
        state.singleVolume->values = {};
    return state;
}

}
