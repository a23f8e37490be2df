#pragma once

#include "diffusion/DiffusionImages.h"
#include "foundation/Mutex.h"

#include <array>
#include <compare>
#include <vector>

namespace osmara {

// How an image was weighted: the gradient's direction in the patient's axes, of any length, and b in s/mm².
struct DiffusionInfo {
    double x, y, z, bValue;
    auto operator<=>(const DiffusionInfo&) const = default;
};

// The least-squares solution of b gᵀDg = -ln(S / S0) for each voxel. It is a sum over the measurements, so each volume
// can go as soon as it is added.
class TensorFit {
public:
    // Throws a DiffusionFailure where the measurements do not determine a tensor.
    explicit TensorFit(const std::vector<DiffusionInfo>& measurements);

    void SetB0(const FloatImage::Pointer& newB0);   // first; where it is not above 0 the tensor is 0
    // Each measurement once, from any number of threads. A signal that is not above 0 adds nothing.
    void Add(size_t measurement, const FloatImage& signals);
    TensorImage::Pointer GetTensors() const { return tensors; }

private:
    std::vector<std::array<double, 6>> weights;   // of each measurement in each component
    FloatImage::Pointer b0;
    Mutex sumLock;   // guards the voxels of tensors
    TensorImage::Pointer tensors;
};

}
