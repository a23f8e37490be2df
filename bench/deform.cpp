// Measures deforming the sample brain: a step of a slider, a quick stroke, a deformed slice, and a frame at rest.

#include "bench/Bench.h"
#include "bench/SampleBrain.h"
#include "gl/textures/FrameBufferObject.h"
#include "registration/DeformationGrid.h"
#include "volume/BasicVolumeTexture.h"

#include <GL/glew.h>

using namespace osmara;

constexpr glm::dvec3 Lesion(90, 108, 90);

static void DeformInALoop(std::vector<glm::vec4>& voxels, const glm::ivec3& size)
{
    size_t next = 0;
    for (int z = 0; z < size.z; ++z)
        for (int y = 0; y < size.y; ++y)
            for (int x = 0; x < size.x; ++x) {
                const glm::vec3 away = glm::vec3(x, y, z) + 0.5f - glm::vec3(Lesion);
                const float weight = 0.5f * std::exp(-glm::length(away / glm::vec3(size)) / 0.5f);
                voxels[next++] = {glm::normalize(away) * weight / 10.0f, weight};
            }
}

static void MeasurePasses(DeformationGrid& grid)
{
    const glm::ivec3 size(grid.extentMm);
    std::vector<glm::vec4> voxels(size_t(size.x) * size.y * size.z);
    const double loop = Seconds([&] { DeformInALoop(voxels, size); });
    Report("a slider step / a plain loop", Seconds([&] { grid.Deform(Lesion, {1, 1}); }) / loop, 0.5);

    std::vector<Push> steps;
    for (int i = 0; i < 200; ++i)
        steps.push_back({Lesion + glm::dvec3(i / 8.0, 0, 0), Lesion + glm::dvec3((i + 1) / 8.0, 0, 0)});
    const double one = Seconds([&] { grid.Smudge({steps.front()}, {1, 1}); });
    Report("200 drag events between two frames / one push", Seconds([&] {
                                                                grid.Smudge(JoinPushes(steps), {1, 1});
                                                            }) / one,
           2.5);
}

static void MeasureSlices(BodyArea& area, DeformationGrid& grid)
{
    ShowStructures(area);
    DrawSettings()->Show2DView = true;
    DataSynkInstance.Get()->OnUpdate();
    const auto view = FrameBufferObjects.Get("Slice", 2, TileWidth(), TileHeight(), GL_TEXTURE_2D).lock();
    const auto drawSlice = [&] {
        area.Draw2DView(view, area.GetClickPosition(), AxialPlane, nullptr, true);
        glFinish();
    };
    const double straight = Seconds(drawSlice);
    grid.Deform(Lesion, {1, 1});
    area.ShowDeformedBy(grid.volume, grid.GetLargestDisplacement());
    const double bent = Seconds(drawSlice);
    Report("a slice with all structures, with a grid / without", bent / straight, 2);

    grid.volume->Show();
    const double atRest = Seconds([] {
        DataSynkInstance.Get()->OnUpdate();
        glFinish();
    });
    Report("an update at rest / that slice", atRest / bent, 0.05);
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
    MeasurePasses(grid);
    MeasureSlices(*area, grid);
    LeaveOffscreenScene(0);
}
