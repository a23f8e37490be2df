#include "diffusion/TensorFit.h"

#include "diffusion/DiffusionProgress.h"

#include <vnl/algo/vnl_svd.h>

#include <cmath>

namespace osmara {

// The smallest inverse condition number of usable gradient directions. Scanners use directions with more than 0.1, and
// directions in one plane have almost 0.
constexpr double LeastInverseCondition = 0.001;

// A tensor is symmetric, so six numbers describe it: xx, xy, xz, yy, yz and zz. Each measurement gives an equation for
// them, with the products of its direction's components as factors. The pseudoinverse solves all equations at once.
TensorFit::TensorFit(const std::vector<DiffusionInfo>& measurements) : weights(measurements.size())
{
    constexpr unsigned components = 6;
    const auto count = static_cast<unsigned>(measurements.size());
    if (count < components)
        throw DiffusionFailure(String("A tensor needs at least 6 gradient directions, and the series has ") + count +
                               ".");

    vnl_matrix<double> directions(count, components), equations(count, components);
    for (unsigned row = 0; row < count; ++row) {
        const DiffusionInfo& info = measurements[row];
        const double length = std::hypot(info.x, info.y, info.z);
        const double x = info.x / length, y = info.y / length, z = info.z / length;
        const double factors[components] = {x * x, 2 * x * y, 2 * x * z, y * y, 2 * y * z, z * z};
        directions.set_row(row, factors);
        equations.set_row(row, directions.get_row(row) * info.bValue);
    }
    const bool areDirectionsSufficient =
        equations.is_finite() && vnl_svd<double>(directions).well_condition() > LeastInverseCondition;
    if (!areDirectionsSufficient)
        throw DiffusionFailure(
            "The gradient directions do not determine a tensor: they lie in one plane, or too few of "
            "them differ.");

    const vnl_matrix<double> solver = vnl_svd<double>(equations).pinverse();
    for (unsigned row = 0; row < count; ++row)
        solver.get_column(row).copy_out(weights[row].data());
}

void TensorFit::SetB0(const FloatImage::Pointer& newB0)
{
    b0 = newB0;
    tensors = MakeImageLike<TensorImage>(*b0);
}

// Adds this measurement's part to the tensors of all voxels. Several threads may call this at once for different
// measurements, so only the sum itself is locked.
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
