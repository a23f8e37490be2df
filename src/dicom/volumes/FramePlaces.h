#pragma once

#include "dicom/pixels/ImageGeometry.h"

#include <vector>

namespace osmara {

class ImportDicomImage;

// Where each frame of a dose, or of another image that holds several, lies. Throws where they make no stack.
std::vector<ImageGeometry> FindFramePlaces(ImportDicomImage& image);

}
