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
    return {{volume},
            volume->hidden,
            volume->IsUploaded(),
            volume->shaderKind,
            volume->threshold,
            volume->band,
            volume->GetLower(),
            volume->GetUpper(),
            volume->GetBaseColor(),
            volume->GetTableVersion(),
            volume->GetModelMatrix()};
}

ViewState::Set ViewState::ReadState(const std::shared_ptr<VolumeTexture>& set)
{
    Set described;
    if (!set)
        return described;
    described.modelMatrix = set->GetModelMatrix();
    for (const auto& volume : set->GetTextures())
        described.volumes.push_back(ReadState(volume));
    return described;
}

ViewState::ViewState(const BodyArea& area, const FrameBufferObject& view, const Camera* seenFrom)
    : framebuffer(view.Framebuffer()), width(view.Width()), height(view.Height()), bodyArea(area.GetNumber()),
      structures(StructuresVersion), drawing(area.drawing.GetVersion()), outline(area.roiStrokes.GetVersion()),
      programs(ShaderListVersion + CompiledProgramCount), opacity(Settings::GuiOpacity), wireframe(WireframeMode),
      byGeometryShader(UseGeometryShaders), castsRays(VolumeRenderFlag), fromDistance(UseObliqueFlag),
      scans(ReadState(area.sceneVolume.Get())),
      overlays(ReadState(area.overlayVolume.Get())), grid{area.GetDeformingGrid()}
{
    settings = *DrawSettings();
    const TemplateMatrices matrices = area.GetDrawnMatrices();
    viewMatrix = matrices.viewMatrix;
    placementMatrix = matrices.placementMatrix;
    orientation = matrices.flatPlane.orientation;
    if (seenFrom) {
        const CameraPose pose = seenFrom->Pose();
        const glm::dmat4 byHand(pose.PanX, pose.PanY, pose.Distance, pose.EyeX, pose.Yaw, pose.Pitch, pose.Roll, 0,
                                pose.YawOffset, pose.PitchOffset, pose.RollOffset, 0, 0, 0, 0, 1);
        const bool movesByItself = pose.UseViewMatrix || pose.UseProjectionMatrix || pose.UseBaseMatrix || pose.FlyMode;
        camera = movesByItself ? seenFrom->View().ModelView : byHand;
        isStill = !movesByItself;
        clipSpaceTransform = ClipSpaceTransform;
    } else {
        slice = area.GetClickPosition();
        isStill = true;
    }
    if (settings.EraseMode || settings.DrawingMode)
        eraser = area.GetHoverPosition();

    if (const auto renderer = area.volumeRenderer.Get())
        rayMode = renderer->GetMode();
    const RendererClipState clip = RendererClip.Get();
    if (clip.enabled) {
        clipNormal = clip.normal;
        clipAmount = clip.amount;
    }
}

ViewState::ViewState(const BodyArea& area, const FrameBufferObject& view, const Camera* seenFrom,
                     const FormSettings& choices)
    : ViewState(area, view, seenFrom)
{
    orientation = choices.plane;
    showStructures = choices.showStructures;
    if (choices.singleVolume)
        singleVolume = ReadState(choices.singleVolume);
    if (!seenFrom) {
        zoom = area.placement.Get().viewScale;
        slice = {0, 0, (orientation * slice).z, 1};
    }
    // These settings apply only to the main 2D view.
    settings.ViewOffsetX = settings.ViewOffsetY = settings.ViewRoll = settings.ViewZoom = 0;
}

ViewState ViewState::WithoutRayCasting() const
{
    ViewState look = *this;
    for (Volume& scan : look.scans.volumes)
        scan.threshold = scan.band = scan.lower = scan.upper = scan.tableVersion = 0;
    look.fromDistance = false;
    look.rayMode = 0;
    look.clipNormal = look.clipAmount = glm::dvec4(0);
    return look;
}

}
