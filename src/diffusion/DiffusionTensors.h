#pragma once

#include "dicom/volumes/LoadReport.h"
#include "diffusion/GradientImages.h"

namespace osmara {

// The two files in which the result for one series is kept.
struct TensorCache {
    String tensorPath, b0Path;
    String digest;   // of the series as its files tell it: one that has grown or was mended since is another
};

// What a diffusion series gives: both images, or the reason why not.
struct DiffusionTensors {
    TensorImage::Pointer tensors;
    FloatImage::Pointer b0;   // smoothed
    LoadReport b0Slices;      // an image for each slice, which tells whose they are
    String failure;

    TensorCache cache;
    bool isFromCache = false;
};

// From the cache in "Images\DTI" below the folder, or else from the images. Writes nothing.
DiffusionTensors ComputeDiffusionTensors(const DicomImages& images, const String& baseFolder,
                                         DiffusionProgress& progress);

// Of a result that is new. A file that cannot be written costs nothing but the cache.
void WriteTensorCache(const DiffusionTensors& result, DiffusionProgress& progress);

// Deletes what a program that was killed while it wrote has left in the cache: hidden pictures of a patient.
void ClearTensorLeftovers(const String& baseFolder);

}
