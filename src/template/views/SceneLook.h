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

// Everything that the picture of a view depends on. While it stays equal, the old picture is still true.
class SceneLook {
public:
    SceneLook() = default;
    SceneLook(const BodyArea& area, const FrameBufferObject& view, const Camera* camera);

    // Of a view in a form, which chooses for itself. The 3D one has a camera in place of a plane.
    struct Choices {
        glm::dmat4 plane{1};
        std::shared_ptr<BasicVolumeTexture> singleVolume;
        bool showStructures = true;
    };
    SceneLook(const BodyArea& area, const FrameBufferObject& view, const Camera* camera, const Choices& choices);

    // False for one with something in it that changes without a word, such as a camera that flies.
    bool IsStill() const { return isStill; }
    bool operator==(const SceneLook&) const = default;

    SceneLook OfStructures() const;   // without what only the rays through the scans depend on

private:
    // Which volume it was. An address alone could be that of another patient's scan by now.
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
    static Volume Describe(const std::shared_ptr<BasicVolumeTexture>& volume);
    static Set Describe(const std::shared_ptr<VolumeTexture>& set);

    bool isStill = false;
    unsigned framebuffer = 0;
    int width = 0, height = 0;
    CurrentDrawSettings settings;
    glm::dmat4 viewMatrix{1}, placementMatrix{1}, orientation{1}, camera{1};
    glm::dvec4 slice{0}, eraser{0};
    int bodyArea = -1;
    int structures = 0, drawing = 0, outline = 0, programs = 0;
    uint8_t opacity = 0;
    bool wireframe = false, byGeometryShader = false, castsRays = false, fromDistance = false;
    int rayMode = 0;
    glm::dvec4 clipNormal{0}, clipAmount{0};
    Set scans, overlays;
    Identity grid;   // each pass over it gives the structures another version
    std::optional<Volume> singleVolume;
    double zoom = 0;
    bool showStructures = true;
};

}
