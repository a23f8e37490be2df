// Series that are not what a plain stack of slices assumes.

#include "dicom/DicomDirectory.h"
#include "dicom/ImageRecord.h"
#include "dicom/ImportDicomSeries.h"
#include "dicom/LoadReport.h"
#include "dicom/tests/samples/SampleSeries.h"

#include <gtest/gtest.h>
#include <itkImage.h>

#include <filesystem>
#include <numbers>

using namespace osmara;

namespace {

using Volume = itk::Image<float, 3>;
using Elements = std::vector<SampleSeries::Element>;

// `change` gives what each slice has of its own.
Volume::Pointer Load(SampleSeries sample, const std::function<Elements(int)>& change, LoadReport* report = nullptr)
{
    const auto directory = std::make_shared<DicomDirectory>();
    for (unsigned slice = 0; slice < sample.slices; ++slice) {
        sample.elements = change(int(slice));
        directory->AddFile(MakeInstance(sample, slice), "");
    }
    return directory->FindSeries(sample.seriesUid)->LoadVolume(report);
}

SampleSeries::Element AtHeight(double z)
{
    return {DCM_ImagePositionPatient, "-20\\-30\\" + String(z)};
}

}

TEST(TrueLoading, ATiltedGantryLeavesEveryPixelAtItsPlace)
{
    for (const double degrees : {20.0, -20.0}) {
        SampleSeries ct;
        ct.slices = 60;
        ct.rows = 10;
        ct.tiltDegrees = degrees;
        LoadReport report;
        const auto volume = Load(
            ct, [](int k) { return Elements{AtHeight(2.5 * k)}; }, &report);
        ASSERT_TRUE(volume);
        EXPECT_EQ(report.DescribeFlaws(), "");

        // Values rise by one a column and by `columns` a row, so the value of a voxel tells where it came from.
        const double tilt = degrees * std::numbers::pi / 180, down = 5 * ct.rowDistanceMm;
        for (int k = 0; k < 60; ++k) {
            const double place[] = {-20 + 2 * ct.columnDistanceMm, -30 + down * cos(tilt), 2.5 * k + down * sin(tilt)};
            itk::ContinuousIndex<double, 3> at;
            ASSERT_TRUE(volume->TransformPhysicalPointToContinuousIndex(Volume::PointType(place), at));
            EXPECT_NEAR(at[2], k, 0.01);
            const long row = std::lround(at[1]);
            EXPECT_NEAR(volume->GetPixel({2, row, k}), -1000 + 2 + 6 * (10 * k + 5 + row - at[1]), 0.2) << k;
        }
        EXPECT_EQ(volume->GetPixel({0, 0, degrees > 0 ? 59 : 0}), -1000) << "the lowest value";
    }
}

TEST(TrueLoading, TellsWhereTheVolumeIsNotTrue)
{
    const auto only = [](int slice, SampleSeries::Element element) {
        return [=](int k) { return k == slice ? Elements{element} : Elements{}; };
    };
    const struct {
        const char* name;
        std::function<Elements(int)> change;
        const char* flaw;
        size_t slices = 12;
    } cases[] = {
        {"last digits differ",
         [](int k) {
             return Elements{
                 {DCM_ImageOrientationPatient, k < 5 ? "1\\0.000049\\0\\0\\1\\0" : "1\\0.000051\\0\\0\\1\\0"}};
         },
         ""},
        {"nearly straight", only(3, {DCM_ImagePositionPatient, "-20.05\\-30\\47.5"}), ""},
        {"two gaps", [](int k) { return Elements{AtHeight(k < 6 ? 2.5 * k : 12.5 + 7.5 * (k - 5))}; }, "up to 13.6 mm"},
        {"two echoes", [](int k) { return Elements{AtHeight(2.5 * (k / 2))}; }, "not evenly spaced"},
        {"other pixels", only(3, {DCM_PixelSpacing, "0.8\\1"}), "pixel spacing: pixels are shown up to 2.0 mm"},
        {"scout", only(11, {DCM_ImageOrientationPatient, "0\\1\\0\\0\\0\\-1"}), "left out", 11},
        {"spacing is no number", only(11, {DCM_PixelSpacing, "inf\\1"}), "left out", 11},
        {"undecodable", only(3, {DCM_BitsAllocated, ""}), "could not be decoded"},
    };
    for (const auto& c : cases) {
        SampleSeries sample;
        sample.slices = 12;
        LoadReport report;
        const auto volume = Load(sample, c.change, &report);
        ASSERT_TRUE(volume) << c.name;
        EXPECT_EQ(volume->GetBufferedRegion().GetNumberOfPixels(), 24 * c.slices) << c.name;
        const String flaws = report.DescribeFlaws();
        EXPECT_EQ(flaws.Split('\n').size(), *c.flaw ? 1u : 0u) << c.name << ": " << flaws;
        EXPECT_NE(flaws.Find(c.flaw), String::npos) << c.name << ": " << flaws;
    }
}

TEST(TrueLoading, RescaledValuesKeepTheirFractions)
{
    const auto volume = Load({}, [](int k) {
        return Elements{{DCM_RescaleSlope, String(0.01 * (k + 1))}, {DCM_RescaleIntercept, "-0.5"}};
    });
    ASSERT_TRUE(volume);
    EXPECT_FLOAT_EQ(volume->GetPixel({1, 0, 0}), 25 * 0.01 - 0.5);
    EXPECT_FLOAT_EQ(volume->GetPixel({1, 0, 2}), 73 * 0.03 - 0.5);

    const auto huge = Load({}, [](int) { return Elements{{DCM_RescaleSlope, "1e9"}, {DCM_RescaleIntercept, "0"}}; });
    ASSERT_TRUE(huge);
    EXPECT_FLOAT_EQ(huge->GetPixel({1, 0, 0}), 25e9);
}

TEST(TrueLoading, AGridThatIsNotFiniteGivesNoVolume)
{
    for (const String odd : {"nan", "inf", "1e39"})
        for (const unsigned frames : {1, 3})
            for (const SampleSeries::Element& element :
                 Elements{{DCM_PixelSpacing, "1\\" + odd},
                          {DCM_SliceThickness, odd},
                          {DCM_GridFrameOffsetVector, "0\\" + odd + "\\4"},
                          {DCM_ImageOrientationPatient, odd + "\\0\\0\\0\\1\\0"}}) {
                SampleSeries sample;
                sample.slices = 1;
                sample.framesPerImage = frames;
                sample.sliceDistanceMm = element.tag == DCM_GridFrameOffsetVector ? 0 : 2;
                EXPECT_FALSE(Load(sample, [&](int) { return Elements{element}; })) << element.value << ", " << frames;
            }
}

TEST(TrueLoading, BigEndianPixelsWithTheirHalvesSwappedAreRefused)
{
    for (const bool isSwapped : {false, true}) {
        SampleSeries sample;
        sample.bitsAllocated = 32;
        DcmFileFormat file(MakeInstance(sample, 0).release(), OFFalse);
        std::vector<Uint16> halves(2 * 24);
        for (Uint16 i = 0; i < 24; ++i)
            halves[2 * i + isSwapped] = i;
        file.getDataset()->putAndInsertUint16Array(DCM_PixelData, halves.data(), halves.size());
        ASSERT_TRUE(file.saveFile("big.dcm", EXS_BigEndianExplicit).good());

        const auto directory = std::make_shared<DicomDirectory>();
        directory->AddFile(LoadDatasetHeader("big.dcm"), "big.dcm");
        EXPECT_EQ(directory->FindSeries(sample.seriesUid)->LoadVolume().IsNull(), isSwapped);
    }
}

TEST(TrueLoading, TheNextDiscDoesNotLendItsPixels)
{
    for (const E_TransferSyntax encoding : {EXS_LittleEndianExplicit, EXS_JPEGProcess14SV1, EXS_RLELossless}) {
        SampleSeries sample;
        sample.columns = sample.rows = 64;
        sample.encoding = encoding;
        const auto directory = std::make_shared<DicomDirectory>();
        for (const std::string& path : WriteSeries(sample, "drive")) {
            std::filesystem::last_write_time(path, std::filesystem::last_write_time(path) - std::chrono::hours(24));
            directory->AddFile(LoadDatasetHeader(path), path);
        }
        sample.patientName = "Sample^Otto";
        WriteSeries(sample, "drive");
        EXPECT_FALSE(directory->FindSeries(sample.seriesUid)->LoadVolume()) << encoding;
    }
}
