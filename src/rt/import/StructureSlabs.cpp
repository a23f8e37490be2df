#include "rt/import/StructureSlabs.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace osmara {

// In slices. Some files only have two decimals in the coordinates of their points.
constexpr double roundingSlices = 0.1;

// Returns how many slices without an image are between the two heights.
static double CountMissingBetween(const SlicePositions& slices, double lowerMm, double upperMm)
{
    const auto isBetween = [=](double missingMm) { return missingMm > lowerMm && missingMm <= upperMm; };
    return double(std::ranges::count_if(slices.GetMissingHeights(), isBetween));
}

// The gap between two neighbouring planes of contours, in slices.
struct PlaneGap {
    double size;
    double missingSlices;   // how much of the gap has no images
};

static std::vector<PlaneGap> MeasureGaps(const std::vector<double>& planesMm, const SlicePositions& slices)
{
    std::vector<PlaneGap> gaps;
    for (size_t i = 1; i < planesMm.size(); ++i) {
        const double below = planesMm[i - 1], above = planesMm[i];
        gaps.push_back({.size = slices.HeightToSlice(above) - slices.HeightToSlice(below),
                        .missingSlices = CountMissingBetween(slices, below, above)});
    }
    return gaps;
}

// Returns the usual gap between planes, in slices: the contours may have been drawn on every third slice, for example.
// Returns nullopt if most gaps are wider than five slices, because the structure then consists of separate pieces.
static std::optional<double> FindUsualGap(const std::vector<PlaneGap>& gaps)
{
    std::vector<double> sizes;   // of the gaps in which all slices have images
    for (const PlaneGap& gap : gaps)
        if (gap.missingSlices == 0)
            sizes.push_back(gap.size);
    if (sizes.empty())
        return std::nullopt;
    constexpr double widest = 5 + roundingSlices;
    std::ranges::sort(sizes);
    const double median = sizes[(sizes.size() - 1) / 2];   // the smaller of the two in the middle
    return median < widest ? std::optional(median) : std::nullopt;
}

// Returns the slab of a plane whose neighbours are at the usual gap (in slices) or far away. If no gap is usual, the
// slab is as thick as the file states, or else as a slice.
static Slab MakeSlab(double planeMm, const SlicePositions& slices, std::optional<double> usualGap,
                     double statedThicknessMm)
{
    if (!usualGap && statedThicknessMm > 0)
        return {planeMm - statedThicknessMm / 2, planeMm + statedThicknessMm / 2};
    const double slice = slices.HeightToSlice(planeMm), halfGap = usualGap.value_or(1) / 2;
    return {slices.SliceToHeight(slice - halfGap), slices.SliceToHeight(slice + halfGap)};
}

// First makes a slab for each plane on its own. Then lets neighbouring slabs meet halfway, unless the gap between their
// planes is so wide that the structure is interrupted there. The heights must ascend. Heights are in millimetres, but
// all gaps in slices.
std::vector<Slab> FindSlabs(const std::vector<double>& planesMm, const SlicePositions& slices, double statedThicknessMm)
{
    const std::vector<PlaneGap> gaps = MeasureGaps(planesMm, slices);
    const std::optional<double> usualGap = FindUsualGap(gaps);
    std::vector<Slab> slabs;
    for (const double planeMm : planesMm)
        slabs.push_back(MakeSlab(planeMm, slices, usualGap, statedThicknessMm));

    const double statedGap = statedThicknessMm / slices.MeanMm();
    constexpr double alwaysContinuous = 2;   // a single slice without a contour doesn't interrupt the structure
    const double widestGap = std::max(alwaysContinuous, usualGap.value_or(statedGap)) + roundingSlices;
    for (size_t i = 0; i < gaps.size(); ++i) {   // between the planes i and i + 1
        // There can't be contours where images are missing, so these slices don't interrupt the structure.
        const bool isContinuous = gaps[i].size - gaps[i].missingSlices <= widestGap;
        if (!isContinuous)
            continue;
        const double halfwayMm = (planesMm[i] + planesMm[i + 1]) / 2;
        slabs[i].top = halfwayMm;
        slabs[i + 1].bottom = halfwayMm;
    }
    return slabs;
}

}
