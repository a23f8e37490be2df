#pragma once

#include "gl/view/Camera.h"
#include "template/alignment/TemplatePlacement.h"

#include <optional>

namespace osmara {

class BodyArea;

// Where the anatomy stands in the room, and how hands move it. The headset is the one view that is drawn with the
// second view of the template's placement.

std::shared_ptr<BodyArea> ShownArea();   // null unless one is open: there is an empty one from the start
bool HasLookedLongEnough();              // at what is selected, to be told about it

// As under a held mouse button, "Track" does not follow: the views would run away under the hand, pass after pass.
void DragClickPosition(BodyArea& area, const glm::dvec3& pointInView);

CameraPose MakeEyePose(const CameraPose& mainView);   // the desktop's view without its sway, or the tracker's

// From the space of the views to the room, but still in millimetres. Drawing and pointing both go by it. The second
// view belongs here and not into the model matrix, where it would mislead the ray caster.
glm::dmat4 EyeViewMatrix(const CameraPose& eye, const TemplateMatrices& matrices);
glm::dmat4 RoomFromView(const TemplateMatrices& matrices);   // to metres, with "MainView" as it is now

// Where the way from a to b enters the box; a itself when it lies inside.
std::optional<glm::dvec3> SegmentBoxIntersect(const glm::dvec3& a, const glm::dvec3& b, const glm::dvec3& lower,
                                              const glm::dvec3& upper);

inline constexpr double SmallestZoom = 0.1, LargestZoom = 10;

// One pass of one hand, whose places are in the template. Returns the step, which leads against the hand.
glm::vec3 PullSecondView(TemplatePlacement& place, const TemplateMatrices& matrices, const glm::dvec3& former,
                         const glm::dvec3& now);

// One pass of both hands, by the way from the right one to the left in the space of the views. The anatomy turns twice
// as far as they do. Hands at one place change nothing.
struct TwoHandStep {
    std::optional<glm::dquat> turn;
    double factor;   // below 1 enlarges
};
std::optional<TwoHandStep> TurnAndZoomSecondView(TemplatePlacement& place, const glm::dvec3& former,
                                                 const glm::dvec3& now);

}
