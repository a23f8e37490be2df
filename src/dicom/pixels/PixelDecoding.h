#pragma once

#include <memory>

class DicomImage;

namespace osmara {

class ImageRecord;
struct ImageGeometry;

// What is left to do to make the scanner's values of a decoded picture's. The toolkit does it by itself where it can,
// but only to whole numbers of 32 bits at most: a PET would be left with eight different values.
struct Rescaling {
    double slope = 1, intercept = 0;

    bool IsLeft() const { return slope != 1 || intercept != 0; }
};
Rescaling FindRescaling(const ImageRecord& record);

// The pixels of an image, all of them: as many as its geometry tells. Throws the reason where there are none to be had.
// The record stays as it is, so that this can be done any number of times, and on several threads.
std::shared_ptr<DicomImage> DecodePixels(const ImageRecord& record, const ImageGeometry& geometry);

}
