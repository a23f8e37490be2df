// The channel of the drill tool, as it is shown and searched.

#include "template/BodyArea.h"

#include "gl/mesh/MeshShapes.h"
#include "template/views/BodyAreaPictures.h"

namespace osmara {

// The radius is one of the patient's millimetres, so the shape is made in the scene and then taken into the template.
void BodyArea::ShowDrill(const ComplexObject& shapeInScene, const Color& colour)
{
    drillShape.Set(shapeInScene.Transformed(glm::inverse(GetMatrices().placementMatrix)));
    kept->drill.Show(customObjects, drillShape.Get(), colour);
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
    kept->drill.Remove();
    DrillRegionChanged();
}

}
