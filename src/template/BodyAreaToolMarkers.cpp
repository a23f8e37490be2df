// What the drill and the proximity tool show in the scene.

#include "template/BodyArea.h"

#include "gl/mesh/MeshShapes.h"
#include "structures/ElementManager.h"
#include "template/BodyAreaPictures.h"

namespace osmara {

static void ShowMarker(std::shared_ptr<Element>& marker, const char* name, ElementGroup& group,
                       const std::shared_ptr<ComplexObject>& mesh, const Color& colour)
{
    if (!marker)
        marker = ElementManager::CreateToolElement(name);
    marker->SetColor(colour);
    marker->ClearObject();
    ElementManager::AssignObject(marker, mesh);
    if (!marker->showLeft || !marker->showRight)
        marker->SetVisible(true, true, true, true);
    group.AddElement(marker);
}

static void RemoveMarker(const std::shared_ptr<Element>& marker, ElementGroup& group)
{
    if (!marker)
        return;
    marker->ClearObject();
    group.RemoveElement(marker);
}

// The radius is one of the patient's millimetres, so the shape is made in the scene and then taken into the template.
void BodyArea::ShowDrill(const ComplexObject& shapeInScene, const Color& colour)
{
    drillShape.Set(shapeInScene.Transformed(glm::inverse(GetMatrices().placementMatrix)));
    ShowMarker(kept->drillRegion, "Drill Tool Region", *customObjects, drillShape.Get(), colour);
    DrillRegionChanged();
}

void BodyArea::SetDrillToolRegion(const glm::dvec4& origin, const glm::dvec4& destination, float radiusMm,
                                  const Color& colour)
{
    const glm::dvec3 from = GetMatrices().ToScene(origin), to = GetMatrices().ToScene(destination);
    if (glm::distance(from, to) < 1e-6)   // one place, but for the rounding on its way through the matrices
        SetDrillToolPoint(origin, radiusMm, Color::Blue);
    else
        ShowDrill(*MakeArrowObject(to, from, radiusMm), colour);
}

void BodyArea::SetDrillToolPoint(const glm::dvec4& point, float radiusMm, const Color& colour)
{
    ShowDrill(*MakeSphereObject(GetMatrices().ToScene(point), radiusMm), colour);
}

void BodyArea::ClearDrillToolRegion()
{
    drillShape.Set(nullptr);
    RemoveMarker(kept->drillRegion, *customObjects);
    DrillRegionChanged();
}

void BodyArea::SetProximityTarget(const glm::dvec4& point)
{
    ShowMarker(kept->proximityTarget, "Proximity Tool Target", *bodyAreaTools,
               MakePolylineObject(GetMatrices().ToTemplate(point), 5, 0.25f), Color::Yellow);
    kept->proximityTarget->outlineColour = Color::Yellow;   // on a slice it is hardly more than its outline
}

void BodyArea::ClearProximityTarget()
{
    RemoveMarker(kept->proximityTarget, *bodyAreaTools);
}

void BodyArea::ClearDeformMarker()
{
    RemoveMarker(kept->deformMarker, *bodyAreaTools);
}

}
