#pragma once

#include "volume/VolumeTexture.h"

namespace osmara {

// Ray-casts one volume of the scene. The framebuffer has four layers: 0 and 1 are the renderer's own, 2 holds what the
// caller has drawn before, colour and depth, and the picture of both together comes into 3.
class VolumeRenderer {
public:
    enum Mode { OctreeDepth = 0, MaximumIntensity = 1, Grey = 2, TransferFunction = 3 };
    void SetMode(int newMode);   // one that does not exist changes nothing
    int GetMode() const { return mode; }

    // The first one that is shown, and rather a scan than a dose that lies over it; null without any.
    static std::shared_ptr<BasicVolumeTexture> FindShown(const VolumeTexture& set);
    // Without a volume, that one. The target is what the camera looks at.
    void Render(const std::shared_ptr<FrameBufferObject>& framebuffer, const glm::dmat4& view,
                const std::shared_ptr<VolumeTexture>& set, std::shared_ptr<BasicVolumeTexture> volume,
                const std::shared_ptr<Camera>& camera, const glm::dvec3& target);

private:
    // The matrix maps the volume's own millimetres to what the camera sees. False when there is nothing to cast into.
    bool FindRayEnds(FrameBufferObject& framebuffer, const glm::dmat4& sceneFromVolume, BasicVolumeTexture& volume,
                     Camera& camera, const glm::dvec3& target);
    void CastRays(FrameBufferObject& framebuffer, const glm::dmat4& sceneFromVolume, BasicVolumeTexture& volume,
                  const glm::dvec4& eye);

    Relaxed<int> mode{TransferFunction};
};

}
