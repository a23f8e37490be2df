#include "dicom/DicomFile.h"

#include "dicom/ImageRecord.h"
#include "dicom/tests/samples/SampleSeries.h"

#include <gtest/gtest.h>

#include <fstream>

#include <sys/stat.h>

using namespace osmara;
using namespace std::string_literals;

namespace {

std::string Nested(int levels)
{
    std::string openings, ends;
    for (int i = 0; i < levels; ++i) {
        openings += "\x88\0\0\x02SQ\0\0\xFF\xFF\xFF\xFF\xFE\xFF\0\xE0\xFF\xFF\xFF\xFF"s;
        ends += "\xFE\xFF\x0D\xE0\0\0\0\0\xFE\xFF\xDD\xE0\0\0\0\0"s;
    }
    return openings + ends;
}

std::shared_ptr<DcmDataset> LoadWith(const std::string& moreBytes)
{
    const std::string path = WriteSeries({}, "appended")[0];
    std::ofstream(path, std::ios::binary | std::ios::app) << moreBytes;
    return LoadDatasetHeader(path);
}

}

TEST(DicomFile, SequencesMayNestDeeplyButNotEndlessly)
{
    for (const auto& [levels, isRead] : {std::pair(50, true), std::pair(10000, false)}) {
        EXPECT_EQ(LoadWith(Nested(levels)) != nullptr, isRead) << levels;
        DcmDataset received;
        EXPECT_EQ(ReadDataset(received, Nested(levels), EXS_LittleEndianExplicit).good(), isRead) << levels;
    }
}

TEST(DicomFile, AnAttributeOfUnknownRepresentationIsReadAsWhatItIs)
{
    EXPECT_EQ(GetDatasetString(LoadWith("\x04\x30\x0E\0UN\0\0\4\0\0\0"s + "1e-6"), DCM_DoseGridScaling), "1e-6");
}

TEST(DicomFile, APipeIsNotOpened)
{
    ASSERT_EQ(mkfifo("pipe", 0600), 0);
    EXPECT_EQ(LoadDatasetHeader("pipe"), nullptr);
}
