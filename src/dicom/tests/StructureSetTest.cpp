#include "dicom/StructureSet.h"

#include "dicom/ImportDicomImage.h"
#include "dicom/tests/samples/SampleSeries.h"

#include <gtest/gtest.h>

using namespace osmara;

TEST(StructureSet, ListsRegionsByNumberWithTheirColours)
{
    std::shared_ptr<DcmDataset> dataset = MakeInstance(SampleSeries(), 0);
    const auto put = [&](const DcmTagKey& sequence, long index, const DcmTagKey& tag, const char* value) {
        DcmItem* item = nullptr;
        dataset->findOrCreateSequenceItem(sequence, item, index);
        ASSERT_TRUE(item->putAndInsertString(tag, value).good());
    };
    put(DCM_StructureSetROISequence, 0, DCM_ROINumber, "7");
    put(DCM_StructureSetROISequence, 0, DCM_ROIName, "Brain");
    put(DCM_StructureSetROISequence, 1, DCM_ROINumber, "3");
    put(DCM_StructureSetROISequence, 1, DCM_ROIName, "Eye_L");
    put(DCM_ROIContourSequence, 0, DCM_ReferencedROINumber, "3");
    put(DCM_ROIContourSequence, 0, DCM_ROIDisplayColor, "10\\20\\30");
    put(DCM_ROIContourSequence, 1, DCM_ReferencedROINumber, "99");

    const auto image = std::make_shared<ImportDicomImage>();
    image->Initialize(nullptr, dataset, "");
    RTStructureMap structures;
    structures[7].isWanted = true;
    ReadImageROIs(structures, image);

    ASSERT_EQ(structures.size(), 2u);
    EXPECT_EQ(structures.begin()->second.name, "Eye_L");
    EXPECT_EQ(structures[3].color, Color(10, 20, 30));
    EXPECT_EQ(structures[7].name, "Brain");
    EXPECT_EQ(structures[7].color, Color::White);
    EXPECT_FALSE(structures[7].isWanted);
}
