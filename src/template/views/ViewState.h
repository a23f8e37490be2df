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
    // What the caller of Draw2DView or Draw3DView chooses.
    struct Choices {
        // In a 2D view, from view space to the picture. In a 3D view, it is applied before the camera's transform.
        glm::dmat4 transform{1};
        const Camera* camera = nullptr;   // null for a 2D view, which shows the slice through the click position
        glm::dmat4 clipSpaceTransform{1};
        std::shared_ptr<BasicVolumeTexture> singleVolume = nullptr;
        bool showStructures = true;
    };
    ViewState() = default;
    ViewState(const BodyArea& area, const std::shared_ptr<const FrameBufferObject>& view, const Choices& choices);

    // False if the camera may move by itself, for example in fly mode. Then the view is redrawn in every frame.
    bool IsStatic() const { return isStatic; }
    bool operator==(const ViewState&) const = default;

    ViewState WithoutRayCasting() const;   // without the settings that affect only the ray casting

private:
    // Identifies a volume or a framebuffer. An address alone is not enough: it may have been reused for another
    // patient's scan.
    struct Identity {
        std::weak_ptr<const void> object;
        bool operator==(const Identity& other) const
        {
            return !object.owner_before(other.object) && !other.object.owner_before(object);
        }
    };
    // How the values of a volume are shown.
    struct ValueDisplay {
        float threshold, band, lower, upper;
        unsigned tableVersion;
        bool operator==(const ValueDisplay&) const = default;
    };
    struct Volume {
        Identity identity;
        bool hidden, uploaded;
        int kind;
        Color colour;
        glm::dmat4 modelMatrix;
        ValueDisplay values;
        bool operator==(const Volume&) const = default;
    };
    struct Set {
        glm::dmat4 modelMatrix{1};
        std::vector<Volume> volumes;
        bool operator==(const Set&) const = default;
    };
    static Volume ReadState(const std::shared_ptr<BasicVolumeTexture>& volume);
    static Set ReadState(const std::shared_ptr<VolumeTexture>& set);
    // The settings that affect only the ray casting (see RendererState.h).
    struct RayCasting {
        int mode = 0;
        bool measuresBandFromEye = false;
        RendererClipState clip;
        bool operator==(const RayCasting&) const = default;
    };
    static RayCasting ReadRayCasting(const BodyArea& area);

    bool isStatic = true;
    Identity framebuffer;
    CurrentDrawSettings settings;
    glm::dmat4 viewMatrix{1}, placementMatrix{1};
    glm::dmat4 transform{1}, cameraTransform{1}, clipSpaceTransform{1};
    double depthOfSlice = 0;
    std::optional<glm::dvec3> eraser;
    int bodyArea = -1;
    int structuresVersion = 0, drawingVersion = 0, outlineVersion = 0;
    int programsVersion = 0;   // the sum of two counters that only grow
    uint8_t opacity = 0;
    bool showsWireframe = false, usesGeometryShader = false, castsRays = false;
    RayCasting rayCasting;
    Set scans, overlays;
    Identity grid;   // when the values of the same grid change, structuresVersion changes, too
    std::optional<Volume> singleVolume;
    bool showStructures = true;
};

}
