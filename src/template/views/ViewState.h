#pragma once

#include "gl/view/DrawSettings.h"
#include "template/alignment/TemplatePlacement.h"
#include "volume/RendererState.h"
#include "volume/VolumePlacement.h"

#include <memory>
#include <optional>
#include <vector>

namespace osmara {

class BodyArea;
class BasicVolumeTexture;
class Camera;
class FrameBufferObject;
class VolumeTexture;

// Everything on which the picture of a view depends. As long as it stays the same, the view need not be redrawn.
class ViewState {
public:
    ViewState() = default;
    // `viewCamera` is null for a 2D view, which shows the slice through the click position.
    ViewState(const BodyArea& area, const FrameBufferObject& view, const Camera* viewCamera);

    // For a view in a form, which has settings of its own. A 3D view has a camera instead of a plane.
    struct FormSettings {
        glm::dmat4 plane{1};
        std::shared_ptr<BasicVolumeTexture> singleVolume;
        bool showStructures = true;
    };
    ViewState(const BodyArea& area, const FrameBufferObject& view, const Camera* viewCamera,
              const FormSettings& formSettings);

    // False if the camera may move by itself, for example in fly mode. Then the view is redrawn in every frame.
    bool IsStatic() const { return isStatic; }
    bool operator==(const ViewState&) const = default;

    ViewState WithoutRayCasting() const;   // without the settings that affect only the ray casting

private:
    // Identifies a volume. An address alone is not enough: it may have been reused for another patient's scan.
    struct Identity {
        std::weak_ptr<const BasicVolumeTexture> volume;
        bool operator==(const Identity& other) const
        {
            return !volume.owner_before(other.volume) && !other.volume.owner_before(volume);
        }
    };
    struct Volume {
        Identity identity;
        bool hidden, uploaded;
        int kind;
        float threshold, band, lower, upper;
        Color colour;
        unsigned tableVersion;
        glm::dmat4 modelMatrix;
        bool operator==(const Volume&) const = default;
    };
    struct Set {
        glm::dmat4 modelMatrix{1};
        std::vector<Volume> volumes;
        bool operator==(const Set&) const = default;
    };
    static Volume ReadState(const std::shared_ptr<BasicVolumeTexture>& volume);
    static Set ReadState(const std::shared_ptr<VolumeTexture>& set);
    void StoreCamera(const Camera& viewCamera);
    void StoreRayCasting(const BodyArea& area);

    bool isStatic = false;
    unsigned framebuffer = 0;
    int width = 0, height = 0;
    CurrentDrawSettings settings;
    glm::dmat4 viewMatrix{1}, placementMatrix{1}, orientation{1};
    glm::dmat4 cameraValues{1};   // see StoreCamera
    glm::dmat4 clipSpaceTransform{1};
    glm::dvec4 slice{0}, eraser{0};
    int bodyArea = -1;
    int structuresVersion = 0, drawingVersion = 0, outlineVersion = 0;
    int programsVersion = 0;   // the sum of two counters that only grow
    uint8_t opacity = 0;
    bool showsWireframe = false, usesGeometryShader = false, castsRays = false, measuresBandFromEye = false;
    int rayMode = 0;
    glm::dvec4 clipNormal{0}, clipAmount{0};
    Set scans, overlays;
    Identity grid;   // when the values of the same grid change, structuresVersion changes, too
    std::optional<Volume> singleVolume;
    double zoom = 0;
    bool showStructures = true;
};

}
