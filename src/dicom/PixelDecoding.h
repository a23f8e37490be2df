#pragma once

#include <memory>

class DicomImage;

namespace osmara {

class ImageRecord;
struct ImageGeometry;

// The pixels of an image, all of them: as many as its geometry tells. Throws the reason where there are none to be had.
// The record stays as it is, so that this can be done any number of times, and on several threads.
std::shared_ptr<DicomImage> DecodePixels(const ImageRecord& record, const ImageGeometry& geometry,
                                         unsigned long toolkitFlags = 0);

}
