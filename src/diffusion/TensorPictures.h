#pragma once

#include "diffusion/DiffusionImages.h"

namespace osmara {

// What is shown of a diffusion series, and belongs together: all of it is 0 outside the mask.
struct TensorPictures {
    MaskImage::Pointer mask;
    FloatImage::Pointer b0, anisotropy;
    RGBAImage::Pointer colours;
};

RGBAImage::Pointer ColourTensors(const TensorImage& tensors);

// All three have the same number of voxels.
TensorPictures MaskPictures(const FloatImage& b0, const RGBAImage& colours, const MaskImage::Pointer& mask);

}
