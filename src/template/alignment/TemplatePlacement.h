#pragma once

#include "template/views/ViewPlane.h"

#include <glm/mat4x4.hpp>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>

namespace osmara {

struct CurrentDrawSettings;

// Where the template lies on the scans, how both are looked at, and the two points that the views share. In
// millimetres.
struct TemplatePlacement {
    glm::dvec4 templateTranslate{0, 0, 0, 1};
    glm::dmat4 templateRotate{1};
    glm::dvec4 templateScale{1};
    glm::dmat4 templateShear{1};   // what these three cannot express; comes before them

    glm::dvec4 viewTranslate{0, 0, 0, 1};
    glm::dmat4 viewRotate{1};
    double viewScale = 1;            // zoom of the key views
    glm::dmat4 viewOrientation{1};   // of the main 2D view: one of the three planes

    glm::dvec4 secondViewTranslate{0, 0, 0, 1};
    glm::dmat4 secondViewRotate{1};
    double secondViewScale = 1;

    glm::dvec4 clickPosition{0, 0, 0, 1};   // in the space of the views, like the next
    glm::dvec4 hoverPosition{0};

    void ResetTransforms();   // leaves the orientation and the points
    void LimitScales();       // so that every matrix made from them has an inverse
    glm::dmat4 PlacementMatrix(const glm::dvec3& extentMm) const;
    glm::dmat4 ViewMatrix(const glm::dvec3& extentMm) const;
    void BringClickToOrigin();   // by moving the views: it stays the same point of the template
};

// What follows from a placement. A point of the template goes by the placement matrix to the scene, where the scans
// stand, and from there by the view matrix to the space of the views, whose origin is what they turn about.
struct TemplateMatrices {
    glm::dmat4 placementMatrix{1}, viewMatrix{1}, secondViewMatrix{1};
    // The 2D view's way to the screen, without the offset: turned first, then zoomed, stretched and mirrored.
    glm::dmat4 flatRotationMatrix{1}, flatViewMatrix{1};
    ViewPlane flatPlane;            // comes before both
    glm::dvec4 templateCentre{0};   // in the space of the views; slices are counted from it
    glm::dvec3 orbitCentre{0};      // what the 3D views turn about; only BodyArea::GetMatrices knows it

    TemplateMatrices() = default;
    TemplateMatrices(const TemplatePlacement& placement, const glm::dvec3& extentMm,
                     const CurrentDrawSettings& settings);

    glm::dmat4 ViewFromTemplate() const { return viewMatrix * placementMatrix; }
    glm::dvec3 StretchInView() const;   // how much longer than in itself the template is along each axis of the views
    glm::dvec4 ToTemplate(const glm::dvec4& pointInView) const;
    glm::dvec3 ToScene(const glm::dvec4& pointInView) const;
    glm::dvec4 ToView(const glm::dvec3& pointInScene) const { return viewMatrix * glm::dvec4(pointInScene, 1); }
};

// The plane between the template's right and left, where the matrix takes the template. Above it lies the patient's
// left.
glm::dvec4 FindMidline(const glm::dmat4& fromTemplate, const glm::dvec3& extentMm);

}
