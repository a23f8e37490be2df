#pragma once

#include <memory>

class DcmDataset;
class DicomImage;

namespace osmara {

class ImageRecord;
struct ImageGeometry;

// Makes the scanner's values of a decoded picture's. The toolkit would only make whole numbers: a PET would be left
// with eight different values.
struct Rescaling {
    double slope = 1, intercept = 0;
};
Rescaling FindRescaling(const ImageRecord& record);

bool CanDecode(DcmDataset& dataset);   // as far as its transfer syntax tells

// The pixels of an image as they are stored, all of them: as many as its geometry tells. Throws the reason where there
// are none to be had. The record stays as it is, so that this can be done any number of times, and on several threads.
std::shared_ptr<DicomImage> DecodePixels(const ImageRecord& record, const ImageGeometry& geometry);

}
