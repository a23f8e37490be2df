#pragma once

#include "diffusion/DiffusionImages.h"

namespace osmara {

// One step that takes out noise and keeps edges.
FloatImage::Pointer SmoothKeepingEdges(const FloatImage& image, unsigned threadCount);

}
