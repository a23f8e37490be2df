// Measures deforming the sample brain: a step of a slider, a quick stroke, a deformed slice, and a frame at rest.

#include "bench/Bench.h"
#include "bench/SampleBrain.h"
#include "gl/textures/FrameBufferObject.h"
#include "registration/DeformationGrid.h"
#include "volume/BasicVolumeTexture.h"

#include <GL/glew.h>

using namespace osmara;

constexpr glm::dvec3 Lesion(90, 108, 90);   // in millimetres of the template
constexpr DeformationGrid::Strength FullStrength{1, 1};

// The yardstick for a slider step: computes the same displacements as the shader "Deform", but on one processor core.
static void DeformInALoop(std::vector<glm::vec4>& voxels, const glm::ivec3& size)
{
    constexpr float amplitude = 0.5f, wavelength = 0.5f;   // any values: they don't change the time
    size_t next = 0;
    for (int z = 0; z < size.z; ++z)
        for (int y = 0; y < size.y; ++y)
            for (int x = 0; x < size.x; ++x) {
                const glm::vec3 fromLesion = glm::vec3(x, y, z) + 0.5f - glm::vec3(Lesion);
                const float weight = amplitude * std::exp(-glm::length(fromLesion / glm::vec3(size)) / wavelength);
                voxels[next++] = {glm::normalize(fromLesion) * weight / 10.0f, weight};
            }
}

static void MeasureSliderStep(DeformationGrid& grid)
{
    const glm::ivec3 size(grid.extentMm);
    std::vector<glm::vec4> voxels(size_t(size.x) * size.y * size.z);
    const double loop = Seconds([&] { DeformInALoop(voxels, size); });
    Report("a slider step / a plain loop", Seconds([&] { grid.Deform(Lesion, FullStrength); }) / loop, 0.5);
}

// The mouse may send many events between two frames. They are joined to a few pushes, so that the frame isn't late.
static void MeasureQuickStroke(DeformationGrid& grid)
{
    constexpr double millimetresPerEvent = 1 / 8.0;
    const auto pointerAt = [](int event) { return Lesion + glm::dvec3(event * millimetresPerEvent, 0, 0); };
    std::vector<Push> stroke;
    for (int event = 0; event < 200; ++event)
        stroke.push_back({pointerAt(event), pointerAt(event + 1)});

    const double onePush = Seconds([&] { grid.Smudge({stroke.front()}, FullStrength); });
    const double wholeStroke = Seconds([&] { grid.Smudge(JoinPushes(stroke), FullStrength); });
    Report("200 drag events between two frames / one push", wholeStroke / onePush, 2.5);
}

// Compares a slice through all structures with the same slice while a tool deforms them.
static void MeasureSlices(BodyArea& area, DeformationGrid& grid)
{
    ShowStructures(area);
    DrawSettings()->Show2DView = true;
    DataSynkInstance.Get()->OnUpdate();   // computes the matrices for the slice
    const auto view = FrameBufferObjects.Get("Slice", 2, TileWidth(), TileHeight(), GL_TEXTURE_2D).lock();
    const auto drawSlice = [&] {
        area.Draw2DView(view, area.GetClickPosition(), AxialPlane, nullptr, true);
        glFinish();
    };
    const double plainSlice = Seconds(drawSlice);
    grid.Deform(Lesion, FullStrength);
    area.ShowDeformedBy(grid.volume, grid.GetLargestDisplacement());
    const double deformedSlice = Seconds(drawSlice);
    Report("a slice with all structures, with a grid / without", deformedSlice / plainSlice, 2);

    grid.volume->Show();   // as while "Preview" is on
    const double updateAtRest = Seconds([] {
        DataSynkInstance.Get()->OnUpdate();
        glFinish();
    });
    Report("an update at rest / that slice", updateAtRest / deformedSlice, 0.05);
}

int main()
{
    const auto area = OpenSampleBrain();
    if (!area)
        return 1;
    const OffscreenScreen screen(TileWidth(), TileHeight());
    DeformationGrid grid("Deform Grid", area->GetExtentMm());
    if (!grid.AddTo(*DataSynkInstance.Get()))
        return 1;
    MeasureSliderStep(grid);
    MeasureQuickStroke(grid);
    MeasureSlices(*area, grid);
    LeaveOffscreenScene(0);   // ends the process
}
