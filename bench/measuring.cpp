// Measures three tools on the sample brain: finding the structures near a point, changing the radius of the drill, and
// loading presets.

#include "bench/Bench.h"
#include "bench/SampleBrain.h"
#include "tools/measuring/DrillForm.h"
#include "tools/presentation/PresentationForm.h"
#include "tools/presentation/PresetList.h"

#include <vtkCellLocator.h>
#include <vtkPolyData.h>

using namespace osmara;

constexpr glm::dvec3 Points[] = {{90, 108, 90}, {40, 60, 70}, {130, 170, 110}, {100, 100, 20}};

static double LocatorSeconds(const BodyArea& area)
{
    std::vector<vtkSmartPointer<vtkCellLocator>> locators;
    for (const auto& structure : area.anatomicalStructures->GetElements()) {
        const auto& locator = locators.emplace_back(vtkSmartPointer<vtkCellLocator>::New());
        locator->SetDataSet(structure->GetObject()->GetPolyData());
        locator->BuildLocator();
    }
    return Seconds([&] {
        double closest[3], distance2 = 0;
        vtkIdType cell = 0;
        int part = 0;
        for (const glm::dvec3& point : Points)
            for (const auto& locator : locators)
                locator->FindClosestPoint(&point.x, closest, cell, part, distance2);
    });
}

static void MeasureProximity(BodyArea& area)
{
    const double yardstick = LocatorSeconds(area);
    const auto secondsWith = [&](const glm::dvec3& scale, int runs) {
        area.placement.Change([&](TemplatePlacement& place) { place.templateScale = {scale, 1}; });
        DataSynkInstance.Get()->OnUpdate();
        const auto search = [&] {
            std::multimap<double, int> found;
            for (const glm::dvec3& point : Points)
                area.FindNearbyElements(area.GetDrawnMatrices().ToView(point), found);
        };
        return Seconds(search, runs);
    };
    Report("proximity, evenly scaled / VTK's locators", secondsWith(glm::dvec3(1.1), 5) / yardstick, 1.2);
    Report("proximity, stretched / VTK's locators", secondsWith({1.3, 1, 1}, 5) / yardstick, 2);
    Report("proximity, first after the placement changed / VTK's locators", secondsWith({1, 1.3, 0.9}, 1) / yardstick,
           2);
}

static void MeasureRadius()
{
    const auto form = MakeControl<DrillForm>("DrillForm", 0, 0, 100, 100);
    form->SetOrigin({-50, 0, 0, 1});
    form->SetDestination({50, 20, 10, 1});
    float radius = 1;
    const auto secondsFor = [&](int changes) {
        return Seconds([&] {
            for (int i = 0; i < changes; ++i)
                form->SetRadius(radius += 0.01f);
            form->Update();
        });
    };
    Report("a hundred changes of the radius in a frame / one", secondsFor(100) / secondsFor(1), 2);
}

static void MeasurePresets()
{
    const auto form = MakeControl<PresentationForm>("PresentationForm", 0, 0, 100, 100);
    const auto secondsFor = [&](int lines) {
        String text;
        for (int i = 0; i < lines; ++i)
            text += "5 5007101 " + String(1 + i % 180) + "\n";
        return Seconds([&] { form->LoadPresets(ReadPresetLines(text)); });
    };
    Report("list of 1,000 presets / of 100", secondsFor(1000) / secondsFor(100), 12);

    int announcements = 0;
    const boost::signals2::scoped_connection counting = VisibilityChanged.connect([&] { ++announcements; });
    form->Next();
    RunGuiTasks();
    Report("announcements of visibility by one preset", announcements, 2);
}

int main()
{
    const auto area = OpenSampleBrain();
    if (!area)
        return 1;
    for (const auto& structure : area->anatomicalStructures->GetElements())
        structure->SetVisible(true, true, true, true);
    MeasureProximity(*area);
    MeasureRadius();
    MeasurePresets();
    LeaveOffscreenScene(0);
}
