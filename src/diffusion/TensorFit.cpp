#include "diffusion/TensorFit.h"

#include "diffusion/DiffusionProgress.h"

#include <vnl/algo/vnl_svd.h>

#include <cmath>

namespace osmara {

// The smallest inverse condition number of usable gradient directions. Scanners use directions with more than 0.1, and
// directions in one plane have almost 0.
constexpr double LeastInverseCondition = 0.001;

TensorFit::TensorFit(const std::vector<DiffusionInfo>& measurements) : weights(measurements.size())
{
    const auto count = static_cast<unsigned>(measurements.size());
    if (count < 6)
        throw DiffusionFailure(String("A tensor needs at least 6 gradient directions, and the series has ") + count +
                               ".");

    vnl_matrix<double> directions(count, 6), equations(count, 6);
    for (unsigned row = 0; row < count; ++row) {
        const DiffusionInfo& info = measurements[row];
        const double length = std::hypot(info.x, info.y, info.z);
        const double x = info.x / length, y = info.y / length, z = info.z / length;
        const double products[] = {x * x, 2 * x * y, 2 * x * z, y * y, 2 * y * z, z * z};
        directions.set_row(row, products);
        equations.set_row(row, directions.get_row(row) * info.bValue);
    }
    if (!equations.is_finite() || !(vnl_svd<double>(directions).well_condition() > LeastInverseCondition))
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

void TensorFit::Add(size_t measurement, const FloatImage& signals)
{
    if (signals.GetBufferedRegion() != b0->GetBufferedRegion())
        throw DiffusionFailure("The gradient directions do not lie on the grid of b = 0.");
    const auto weighted = VoxelsOf(signals);
    const float* const unweighted = b0->GetBufferPointer();
    std::vector<double> losses(weighted.size());
    for (size_t i = 0; i < losses.size(); ++i)
        if (weighted[i] > 0 && unweighted[i] > 0)
            losses[i] = -std::log(double(weighted[i]) / unweighted[i]);

    const std::array<double, 6> weight = weights[measurement];
    MutexLock guard(sumLock);
    const auto sums = VoxelsOf(*tensors);
    for (size_t i = 0; i < losses.size(); ++i)
        for (unsigned component = 0; component < 6; ++component)
            sums[i][component] += weight[component] * losses[i];
}

}
