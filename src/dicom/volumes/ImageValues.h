#pragma once

#include <cstddef>
#include <memory>

class DicomImage;

namespace osmara {

class ImportDicomImage;

// What an image has measured, in the scanner's units, or those of a dose.
class ImageValues {
public:
    explicit ImageValues(ImportDicomImage& image);   // throws the reason where it has no grey values to read

    void Copy(size_t frame, float* to) const;

private:
    std::shared_ptr<DicomImage> picture;
    double slope, intercept;
};

}
