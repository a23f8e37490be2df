// dicom_sample FOLDER [PICTURE.nii.gz]: writes a head as an MR series, to have something to import. Without a picture
// it takes the one that the sample anatomy is made from.
// dicom_sample --diffusion FOLDER: writes a made-up diffusion series, with bundles of fibres in known directions.
#include "dicom/tests/samples/DiffusionSample.h"
#include "dicom/tests/samples/SampleSeries.h"
#include "nifti/reading/VolumeFile.h"
#include "testing/Trial.h"

#include <algorithm>
#include <filesystem>
#include <iostream>
#include <sstream>

using namespace osmara;

namespace {

using Picture = itk::Image<float, 3>;

// With its rows towards the patient's left and its columns towards the back, as scanners write them.
Picture::Pointer Read(const std::string& path)
{
    const VolumeReading reading = ReadVolumeFile(path);
    if (!reading.image)
        throw std::runtime_error(path + " is not read. " + reading.remark);
    return reading.image;
}

template <class Values>
std::string Joined(const Values& values)
{
    std::ostringstream text;
    for (unsigned i = 0; i < 3; ++i)
        text << (i ? "\\" : "") << values[i];
    return text.str();
}

void Write(const Picture& head, const std::string& folder)
{
    const auto size = head.GetLargestPossibleRegion().GetSize();
    const auto spacing = head.GetSpacing();
    SampleSeries series;
    series.patientId = "SAMPLE";
    series.patientName = "Sample^Head";
    series.studyUid = "1.2.826.0.1.3680043.10.1.1";
    series.seriesUid = series.studyUid + ".1";
    series.modality = "MR";
    series.description = "Head";
    series.columns = unsigned(size[0]);
    series.rows = unsigned(size[1]);
    series.columnDistanceMm = spacing[0];
    series.rowDistanceMm = spacing[1];
    series.sliceDistanceMm = spacing[2];
    series.intercept = 0;

    const size_t pixels = size[0] * size[1];
    const float highest = *std::max_element(head.GetBufferPointer(), head.GetBufferPointer() + pixels * size[2]);
    const int white = int(highest * 0.65f);   // the brain is then bright; only fat is brighter
    const std::string width = std::to_string(white), centre = std::to_string(white / 2);
    for (unsigned slice = 0; slice < size[2]; ++slice) {
        Picture::PointType corner;
        head.TransformIndexToPhysicalPoint({0, 0, long(slice)}, corner);
        series.elements = {
            {DCM_SOPClassUID, UID_MRImageStorage},      {DCM_SeriesNumber, "1"},    {DCM_StudyDescription, "Sample"},
            {DCM_ImagePositionPatient, Joined(corner)}, {DCM_WindowCenter, centre}, {DCM_WindowWidth, width}};
        series.elements.push_back({DCM_FrameOfReferenceUID, series.studyUid + ".9"});
        DcmFileFormat file(MakeInstance(series, slice).release(), OFFalse);
        const std::vector<Uint16> values(head.GetBufferPointer() + slice * pixels,
                                         head.GetBufferPointer() + (slice + 1) * pixels);
        file.getDataset()->putAndInsertUint16Array(DCM_PixelData, values.data(), values.size());
        const OFCondition status =
            file.saveFile((folder + "/head" + std::to_string(slice + 1)).c_str(), EXS_LittleEndianExplicit);
        if (status.bad())
            throw std::runtime_error(status.text());
    }
}

}

int main(int argc, char** argv)
{
    const bool isDiffusion = argc > 1 && argv[1] == std::string("--diffusion");
    if (argc < 2 + isDiffusion || IsOption(argv[1 + isDiffusion])) {
        std::cerr << "dicom_sample FOLDER [PICTURE.nii.gz]\ndicom_sample --diffusion FOLDER\n";
        return 2;
    }
    try {
        if (isDiffusion) {
            DiffusionSample().Write(argv[2]);
            return 0;
        }
        std::filesystem::create_directories(argv[1]);
        Write(*Read(argc > 2 ? argv[2] : "/usr/share/mricron/templates/ch2.nii.gz"), argv[1]);
    } catch (const std::exception& error) {
        std::cerr << error.what() << "\n";
        return 1;
    }
}
