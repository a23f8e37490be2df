#pragma once

#include "diffusion/DiffusionImages.h"
#include "foundation/String.h"

namespace osmara {

// Images as compressed NRRD files, whatever the path ends with. The header can carry a digest of what the image was
// made of. Failures are logged.

// Whole or not at all; missing folders are made. For the four types of DiffusionImages.h.
template <class Image>
bool WriteNrrdImage(const Image& image, const String& path, const String& digest = {});

// Null for a file that cannot be read, or that has another digest. For floats and tensors.
template <class Image>
typename Image::Pointer ReadNrrdImage(const String& path, const String& digest = {});

}
