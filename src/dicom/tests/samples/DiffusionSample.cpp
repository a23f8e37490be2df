#include "dicom/tests/samples/DiffusionSample.h"

#include <glm/geometric.hpp>
#include <glm/matrix.hpp>

#include <cmath>
#include <filesystem>
#include <numbers>
#include <random>
#include <sstream>
#include <stdexcept>

namespace osmara {
namespace {

std::string Joined(const glm::dvec3& vector)
{
    std::ostringstream text;
    text.precision(9);
    text << vector.x << '\\' << vector.y << '\\' << vector.z;
    return text.str();
}

glm::dvec3 PlaceMm(const DiffusionSample& sample, const glm::dvec3& voxel)
{
    return sample.axes * ((voxel - (glm::dvec3(sample.size) - 1.0) / 2.0) * sample.spacingMm);
}

std::vector<Uint16> Measure(const DiffusionSample& sample, const DiffusionSample::Measurement& measurement,
                            unsigned slice, std::minstd_rand& noise)
{
    const glm::dvec3 g = measurement.gradient == glm::dvec3(0) ? glm::dvec3(0) : glm::normalize(measurement.gradient);
    std::vector<Uint16> signals;
    for (unsigned y = 0; y < sample.size.y; ++y)
        for (unsigned x = 0; x < sample.size.x; ++x) {
            const auto tissue = sample.tissue(PlaceMm(sample, {x, y, slice}));
            signals.push_back(Uint16(
                tissue ? std::lround(tissue->s0 * std::exp(-measurement.bValue * glm::dot(g, tissue->tensor * g)))
                       : 1 + noise() % 40));
        }
    return signals;
}

SampleSeries Describe(const DiffusionSample& sample, const DiffusionSample::Measurement& measurement, unsigned slice,
                      size_t number)
{
    SampleSeries series;
    series.patientId = "SAMPLE-DTI";
    series.patientName = "Sample^Diffusion";
    series.studyUid = "1.2.826.0.1.3680043.10.1.2";
    series.seriesUid = sample.seriesUid;
    series.modality = "MR";
    series.description = "DTI Sample";
    series.columns = sample.size.x;
    series.rows = sample.size.y;
    series.columnDistanceMm = sample.spacingMm.x;
    series.rowDistanceMm = sample.spacingMm.y;
    series.sliceDistanceMm = sample.spacingMm.z;
    series.intercept = 0;
    series.elements = {
        {DCM_SOPClassUID, UID_MRImageStorage},
        {DCM_SOPInstanceUID, series.studyUid + ".2." + std::to_string(number)},
        {DCM_InstanceNumber, std::to_string(number)},
        {DCM_SeriesNumber, "1"},
        {DCM_StudyDescription, "Sample"},
        {DCM_WindowCenter, "2000"},
        {DCM_WindowWidth, "4000"},
        {DCM_ImagePositionPatient, Joined(PlaceMm(sample, {0, 0, slice}))},
        {DCM_ImageOrientationPatient, Joined(sample.axes[0]) + "\\" + Joined(sample.axes[1])},
        {DCM_DiffusionBValue, std::to_string(measurement.bValue)},
        {DCM_DiffusionGradientOrientation, measurement.gradient == glm::dvec3(0) ? "" : Joined(measurement.gradient)},
    };
    series.elements.insert(series.elements.end(), sample.elements.begin(), sample.elements.end());
    return series;
}

}

std::vector<DiffusionSample::Measurement> DiffusionSample::Spread(int directions)
{
    const double goldenAngle = std::numbers::pi * (3 - std::sqrt(5));
    std::vector<Measurement> spread{{0}};
    for (int i = 0; i < directions; ++i) {
        const double z = (i + 0.5) / directions, radius = std::sqrt(1 - z * z);
        spread.push_back({1000, {radius * std::cos(i * goldenAngle), radius * std::sin(i * goldenAngle), z}});
    }
    return spread;
}

glm::dmat3 DiffusionSample::Fibres(const glm::dvec3& direction)
{
    const glm::dvec3 unit = glm::normalize(direction);
    return glm::dmat3(0.3e-3) + 1.4e-3 * glm::outerProduct(unit, unit);
}

std::optional<DiffusionSample::Tissue> DiffusionSample::Head(const glm::dvec3& placeMm)
{
    constexpr double bundleRadiusMm = 9;
    static const struct {
        glm::dvec3 middleMm, toEndMm;
    } bundles[] = {
        {{0, -42, 0}, {40, 0, 0}}, {{-36, 12, 0}, {0, 35, 0}}, {{0, 50, 0}, {0, 0, 35}}, {{34, 10, 0}, {18, 18, 0}}};

    if (glm::length(placeMm / glm::dvec3(70, 86, 64)) > 1)
        return std::nullopt;
    for (const auto& bundle : bundles) {
        const glm::dvec3 offsetMm = placeMm - bundle.middleMm;
        const double along = glm::dot(offsetMm, bundle.toEndMm) / glm::dot(bundle.toEndMm, bundle.toEndMm);
        if (std::abs(along) <= 1 && glm::distance(offsetMm, along * bundle.toEndMm) <= bundleRadiusMm)
            return Tissue{3000, Fibres(bundle.toEndMm)};
    }
    return Tissue{4000, glm::dmat3(0.8e-3)};
}

std::vector<std::string> DiffusionSample::Write(const std::string& folder) const
{
    std::filesystem::create_directories(folder);
    std::minstd_rand noise;
    std::vector<std::string> paths;
    for (const Measurement& measurement : measurements)
        for (unsigned slice = 0; slice < size.z; ++slice) {
            const size_t number = paths.size() + 1;
            DcmFileFormat file(MakeInstance(Describe(*this, measurement, slice, number), slice).release(), OFFalse);
            const std::vector<Uint16> signals = Measure(*this, measurement, slice, noise);
            file.getDataset()->putAndInsertUint16Array(DCM_PixelData, signals.data(), signals.size());
            paths.push_back(folder + "/dti" + std::to_string(number));
            if (const OFCondition status = file.saveFile(paths.back().c_str(), EXS_LittleEndianExplicit); status.bad())
                throw std::runtime_error(status.text());
        }
    return paths;
}

}
