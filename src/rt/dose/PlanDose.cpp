#include "rt/dose/PlanDose.h"

#include <algorithm>

namespace osmara {

void PlanDose::CountOnGridOf(const BasicVolumeTexture& scan)
{
    countingGrid = {scan.dimensions, scan.spacingMm};
    doseFromCounting = GetScannerMatrix() * glm::inverse(scan.GetScannerMatrix());
}

DoseField PlanDose::FieldOf(const BasicVolumeTexture& dose)
{
    const VoxelGrid grid{dose.dimensions, dose.spacingMm};
    // A bin is a hundredth of a Gy at most, also where the voxels beside a source get thousands.
    const double hundredths = 100 * (double(dose.maximum) - dose.minimum);
    const int binCount = std::max(dose.histogramBins, int(std::min(1e6, hundredths)));
    DoseField field{grid, dose.voxels.data(), dose.minimum, dose.maximum, binCount, grid};
    if (const auto* const planned = dynamic_cast<const PlanDose*>(&dose)) {
        field.countingGrid = planned->countingGrid;
        field.doseFromCounting = planned->doseFromCounting;
    }
    return field;
}

}
