#pragma once

#include "template/alignment/TemplatePlacement.h"
#include "volume/VolumePlacement.h"

namespace osmara {

// What the hand does in a slice view to template, scans and views. Drags are in GUI pixels, y downwards.

// The handles on a view. Each edge handle works along the axis of the screen on which it lies.
enum class Handle { Rotate, Left, Right, Top, Bottom };

// A view's plane, seen from the space in which something is moved: so it follows the hand however the views are turned.
class Hand {
public:
    explicit Hand(const ViewPlane& plane, const glm::dmat4& fromView = glm::dmat4(1)) : plane(plane), fromView(fromView)
    {
    }
    static Hand InScene(const ViewPlane& plane, const TemplatePlacement& place);

    glm::dvec4 Way(const glm::dvec2& dragMm) const;   // w is the sum of both parts, as the alignment files have it
    glm::dmat4 Turn(double degrees) const;            // clockwise
    glm::dvec3 DirectionOf(Handle edge) const;
    // What is left of a way without its parts in the plane, or without that along a handle's axis. Both keep w.
    glm::dvec4 OnlyDepth(const glm::dvec4& way) const;
    glm::dvec4 Without(Handle edge, const glm::dvec4& way) const;

private:
    const ViewPlane plane;
    const glm::dmat3 fromView;
};

glm::dvec2 AlongHandle(Handle edge, const glm::dvec2& drag);

// Template, set of scans and views are geared to the pointer, at any zoom: that is what makes fine work possible.
inline constexpr double PixelsPerMm = 6, PixelsPerDegree = 18, PixelsPerScale = 300;
inline constexpr double SmallestScale = 0.1;   // through 0 the template would be mirrored: left would become right

void TurnViews(TemplatePlacement& place, const ViewPlane& plane, const glm::dvec2& drag);
void StretchTemplate(TemplatePlacement& place, const ViewPlane& plane, Handle edge, const glm::dvec2& drag);
void UnstretchTemplate(TemplatePlacement& place, const ViewPlane& plane, Handle edge);

// One scan that is laid on another. Its placement turns about the centre, half of its extent, which is its middle only
// when it was taken straight; the middle is told as it lies before the placement.
struct MovingScan {
    glm::dvec3 centre, middle;
    glm::dvec3 formerTranslation;   // where right clicks take it back to
    glm::dmat4 formerRotation;

    void SetRotation(VolumePlacement& place, const glm::dmat4& rotation) const;   // about its middle
    glm::dvec4 WayFromFormerPlace(const VolumePlacement& place) const;            // of its middle
    void SetWayFromFormerPlace(VolumePlacement& place, const glm::dvec4& way) const;
};

}
