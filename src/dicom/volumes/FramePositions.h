#pragma once

#include "dicom/pixels/ImageGeometry.h"

#include <vector>

namespace osmara {

class ImportDicomImage;

// Returns the position of each frame of a dose, or of another image with several frames. Throws if the frames don't
// form a stack.
std::vector<ImageGeometry> FindFramePositions(ImportDicomImage& image);

}
