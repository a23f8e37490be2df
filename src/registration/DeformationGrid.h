#pragma once

#include "foundation/String.h"

#include <glm/vec3.hpp>

#include <memory>
#include <vector>

namespace osmara {

class BasicVolumeTexture;
class DataSynk;

// One step of the mouse, in the template.
struct Push {
    glm::dvec3 from, to;
};

// Steps that came faster than frames: each stroke among them becomes a few pushes of about one length along its path.
inline constexpr size_t PushesAtOnce = 4;
std::vector<Push> JoinPushes(const std::vector<Push>& steps);

// Bends the template: for about each cubic millimetre of it, by which shares of the extent that place is moved, and as
// a fourth number how strongly it was touched. All of it belongs to the main thread.
class DeformationGrid {
public:
    // The positions of the two sliders, 0 to 1. Nothing moves while one of them is 0.
    struct Strength {
        double massEffect = 0, infiltration = 0;
        bool IsNone() const { return !(massEffect > 0 && infiltration > 0); }
    };

    DeformationGrid(const String& name, const glm::dvec3& extentMm, const String& clearProgramName = "Deform Clear");

    const std::shared_ptr<BasicVolumeTexture> volume;
    const glm::dvec3 extentMm;   // that it is stretched over; its volume's is cut to whole millimetres
    glm::dvec3 GetLargestPush() const { return glm::dvec3(largestPush); }
    bool IsEmpty() const;

    // Joins the scene's overlay set, hidden and cleared. False, after a message, when there is no room for it.
    bool AddTo(DataSynk& scene);
    void RemoveFromScene();

    // The passes, finished when they return. Clear comes first: it makes the texture.
    bool Clear();
    bool Deform(const glm::dvec3& centre, const Strength& strength);          // in place of all that was there
    bool Smudge(const std::vector<Push>& pushes, const Strength& strength);   // in addition

private:
    const String clearProgramName;
    double largestPush = 0;
};

}
