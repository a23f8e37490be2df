#include "diffusion/TensorFit.h"

#include "diffusion/DiffusionProgress.h"

#include <vnl/algo/vnl_svd.h>

#include <cmath>

namespace osmara {

// The smallest inverse condition number of usable gradient directions. Scanners use directions with more than 0.1, and
// directions in one plane have almost 0.
constexpr double LeastInverseCondition = 0.001;

// A tensor is symmetric, so six numbers describe it: xx, xy, xz, yy, yz and zz.
constexpr unsigned TensorComponents = 6;

// Returns the factor of each tensor component in the equation for this measurement: the products of the direction's
// coordinates, after it was scaled to length 1. xy, xz and yz are twice in the tensor, and so have a factor of 2.
static vnl_vector<double> FindComponentFactors(const DiffusionInfo& info)
{
    const double length = std::hypot(info.x, info.y, info.z);
    const double x = info.x / length, y = info.y / length, z = info.z / length;
    const double factors[TensorComponents] = {x * x, 2 * x * y, 2 * x * z, y * y, 2 * y * z, z * z};
    return vnl_vector<double>(factors, TensorComponents);
}

// Each measurement gives an equation for the tensor's components. The pseudoinverse of all equations contains the
// weight that each measurement has in each component. Throws a DiffusionFailure if the directions don't determine a
// tensor.
TensorFit::TensorFit(const std::vector<DiffusionInfo>& measurements) : weights(measurements.size())
{
    const auto count = static_cast<unsigned>(measurements.size());
    if (count < TensorComponents)
        throw DiffusionFailure(String("A tensor needs at least 6 gradient directions, and the series has ") + count +
                               ".");

    vnl_matrix<double> directions(count, TensorComponents), equations(count, TensorComponents);
    for (unsigned row = 0; row < count; ++row) {
        const vnl_vector<double> factors = FindComponentFactors(measurements[row]);
        directions.set_row(row, factors);
        equations.set_row(row, factors * measurements[row].bValue);
    }
    const bool areDirectionsSufficient =
        equations.is_finite() && vnl_svd<double>(directions).well_condition() > LeastInverseCondition;
    if (!areDirectionsSufficient)
        throw DiffusionFailure(
            "The gradient directions do not determine a tensor: they lie in one plane, or too few of "
            "them differ.");

    const vnl_matrix<double> pseudoinverse = vnl_svd<double>(equations).pinverse();
    for (unsigned row = 0; row < count; ++row)
        pseudoinverse.get_column(row).copy_out(weights[row].data());
}

void TensorFit::SetB0(const FloatImage::Pointer& newB0)
{
    b0 = newB0;
    tensors = MakeImageLike<TensorImage>(*b0);
}

// Adds this measurement's part to the tensors of all voxels. Call SetB0 before. Several threads may call this at once
// for different measurements, so only the sum itself is locked.
void TensorFit::Add(size_t measurement, const FloatImage& signals)
{
    if (signals.GetBufferedRegion() != b0->GetBufferedRegion())
        throw DiffusionFailure("The gradient directions do not lie on the grid of b = 0.");
    const auto weightedSignals = VoxelsOf(signals);
    const float* const unweightedSignals = b0->GetBufferPointer();
    std::vector<double> signalLosses(weightedSignals.size());   // logarithmic; 0 where a signal is not above 0
    for (size_t i = 0; i < signalLosses.size(); ++i)
        if (weightedSignals[i] > 0 && unweightedSignals[i] > 0)
            signalLosses[i] = -std::log(double(weightedSignals[i]) / unweightedSignals[i]);

    const std::array<double, 6> componentWeights = weights[measurement];
    MutexLock guard(sumLock);
    const auto sums = VoxelsOf(*tensors);
    for (size_t i = 0; i < signalLosses.size(); ++i)
        for (unsigned component = 0; component < 6; ++component)
            sums[i][component] += componentWeights[component] * signalLosses[i];
}

}
