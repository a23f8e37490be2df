// Scanners and planning systems give the same name to many things. The program must show which one is meant.
#include "rt/tests/PlanTest.h"
#include "rt/tests/WrittenStudy.h"

#include <set>

namespace osmara {
namespace {

TEST_F(PlanTest, ImportedObjectsGetUniqueNames)
{
    SamplePlan plan = MakeSmallPhantom();
    for (SamplePlan::Region& region : plan.regions)
        region.name = "Lesion";
    WrittenStudy files(Write(plan), temporary.Path() + "/study", true, false);
    for (const char* const scan : {"first", "second"})
        files.AddScan(scan, "frame");
    files.AddStructures("contours", "first", "20240101");
    for (const char* const name : {"plan", "other plan"})
        files.AddPlan(name, "contours");
    files.AddDose("dose", {"plan"}, "frame", 60);
    files.AddDose("other dose", {"other plan"}, "frame", 20);
    for (const auto& file : std::filesystem::directory_iterator(temporary.Path() + "/study"))
        CopyFile(file.path(), file.path(), {{DCM_SeriesDescription, "Thorax"}, {DCM_StudyTime, "0930"}},
                 [](DcmDataset& dataset) {
                     if (dataset.tagExists(DCM_RTPlanLabel))
                         Put(dataset, {{DCM_RTPlanLabel, "Plan"}});
                 });

    auto structures = ImportWholePlan(Read(temporary.Path() + "/study"));
    std::erase_if(structures, [](const auto& structure) { return structure->GetName() == "Bounding Box"; });
    std::set<String> names;
    const auto scans = scene->GetVolumeTexture()->GetTextures();
    ASSERT_EQ(scans.size(), 4u);
    for (const auto& scan : scans)
        EXPECT_TRUE(names.insert(scan->GetTitle()).second) << scan->GetTitle();
    ASSERT_EQ(structures.size(), 2u);
    for (const auto& structure : structures)
        EXPECT_TRUE(names.insert(structure->GetName()).second) << structure->GetName();
}

}

}
