#pragma once

#include "dicom/list/ImportDicomSeries.h"

#include <cstdint>

namespace osmara {

// What a view shows of an image: bytes ready for the screen, the top row first.
struct DicomPicture {
    int width = 0, height = 0;
    int channels = 0;   // 1 grey, 3 colour; 0 for an image that cannot be shown
    std::vector<uint8_t> bytes;
    double pixelHeight = 1;          // of a pixel that is 1 wide
    float lowest = 0, highest = 0;   // of the grey values that the window is about
};

// Renders the first frame. Palette and YBR images are not shown, nor those that cannot be decoded. Several threads may
// render one image, each with a window of its own.
DicomPicture RenderPicture(ImportDicomImage& image, const DicomWindow& window);

// The window that a hand has chosen for a series, or else this image's own: one series may hold weighted images and
// others, or phases beside magnitudes. Where the image names none, it is what is known of the series.
DicomWindow WindowOf(DicomWindow known, ImportDicomImage& image);

}
