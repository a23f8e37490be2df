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

// Points in the brain, in template space.
constexpr glm::dvec3 Points[] = {{90, 108, 90}, {40, 60, 70}, {130, 170, 110}, {100, 100, 20}};

// The yardstick for proximity: returns the time in which VTK finds the nearest point of every structure.
static double SecondsWithLocators(const BodyArea& area)
{
    std::vector<vtkSmartPointer<vtkCellLocator>> locators;
    for (const auto& structure : area.anatomicalStructures->GetElements()) {
        const auto& locator = locators.emplace_back(vtkSmartPointer<vtkCellLocator>::New());
        locator->SetDataSet(structure->GetObject()->GetPolyData());
        locator->BuildLocator();
    }
    const auto findNearestPoints = [&] {
        double nearest[3], squaredDistance = 0;
        vtkIdType cellId = 0;
        int partOfCell = 0;
        for (const glm::dvec3& point : Points)
            for (const auto& locator : locators)
                locator->FindClosestPoint(&point.x, nearest, cellId, partOfCell, squaredDistance);
    };
    return Seconds(findNearestPoints);
}

// Scales the template, which stays so, and returns the time for finding the structures near all points. Distances are
// measured in the scaled template.
static double SecondsForProximity(BodyArea& area, const glm::dvec3& scale, int runs)
{
    area.placement.Change([&](TemplatePlacement& place) { place.templateScale = {scale, 1}; });
    DataSynkInstance.Get()->OnUpdate();   // computes the matrices for this scale
    const auto search = [&] {
        for (const glm::dvec3& point : Points)
            area.FindNearbyElements(area.GetDrawnMatrices().ToView(point));
    };
    return Seconds(search, runs);
}

static void MeasureProximity(BodyArea& area)
{
    constexpr glm::dvec3 evenScale(1.1), stretched(1.3, 1, 1), otherStretch(1, 1.3, 0.9);
    const double yardstick = SecondsWithLocators(area);
    Report("proximity, evenly scaled / VTK's locators", SecondsForProximity(area, evenScale, 5) / yardstick, 1.2);
    Report("proximity, stretched / VTK's locators", SecondsForProximity(area, stretched, 5) / yardstick, 2);
    // A single run, because only the first search after a change has to prepare anything.
    Report("proximity, first after the placement changed / VTK's locators",
           SecondsForProximity(area, otherStretch, 1) / yardstick, 2);
}

// Checks that the drill's path is only computed once in a frame, however often the user has moved the slider.
static void MeasureRadius()
{
    const auto form = MakeControl<DrillForm>("DrillForm", 0, 0, 100, 100);
    form->SetOrigin({-50, 0, 0, 1});
    form->SetDestination({50, 20, 10, 1});
    float radiusMm = 1;
    const auto secondsFor = [&](int changes) {
        return Seconds([&] {
            for (int i = 0; i < changes; ++i) {
                radiusMm += 0.01f;   // always a new radius, also in the next run
                form->SetRadius(radiusMm);
            }
            form->Update();
        });
    };
    Report("a hundred changes of the radius in a frame / one", secondsFor(100) / secondsFor(1), 2);
}

// Returns a list of presets as a file contains it. Each shows one structure of the brain on one of 180 slices.
static String PresetFile(int presets)
{
    const String bodyArea = "5", structure = "5007101";
    String text;
    for (int i = 0; i < presets; ++i)
        text += bodyArea + " " + structure + " " + String(1 + i % 180) + "\n";
    return text;
}

static double SecondsToLoadPresets(PresentationForm& form, int presets)
{
    const String text = PresetFile(presets);
    return Seconds([&] { form.LoadPresets(ReadPresetLines(text)); });
}

static void MeasurePresets()
{
    const auto form = MakeControl<PresentationForm>("PresentationForm", 0, 0, 100, 100);
    Report("list of 1,000 presets / of 100", SecondsToLoadPresets(*form, 1000) / SecondsToLoadPresets(*form, 100), 12);

    int announcements = 0;
    const boost::signals2::scoped_connection counting = VisibilityChanged.connect([&] { ++announcements; });
    form->Next();
    RunGuiTasks();   // applies the preset
    Report("announcements of visibility by one preset", announcements, 2);
}

int main()
{
    const auto area = OpenSampleBrain();
    if (!area)
        return 1;
    ShowStructures(*area);
    MeasureProximity(*area);
    MeasureRadius();
    MeasurePresets();
    LeaveOffscreenScene(0);   // ends the process
}
