#pragma once

#include "foundation/String.h"

#include <array>
#include <memory>
#include <vector>

namespace osmara {

class ImportDicomImage;

// What became of a series' images when it was loaded as a volume.
struct LoadReport {
    struct Slice {
        std::shared_ptr<ImportDicomImage> image;   // the same for all frames of a multi-frame image
        std::array<double, 3> positionMm{};        // of its first pixel, as the file tells it
        String problem{};                          // why it could not be decoded: the slice then holds zeros
    };
    std::vector<Slice> slices;    // in the volume's order
    bool areResampled = false;    // they are thin and thick: the volume has even ones, made of them
    uint64_t latestArrival = 0;   // of all images that the series had

    // The series has more than this one, and each gives a volume of its own.
    std::vector<std::vector<std::shared_ptr<ImportDicomImage>>> furtherStacks;

    std::array<double, 2> gapsMm{};   // the narrowest and the widest from slice to slice

    // Images that lie at each place, such as echoes, and what those have in common that the volume shows.
    size_t atEachPlace = 1;
    String common{};
    bool isSentAnew = false;   // all have come again at other places, and the latest are shown

    // Where the volume is not true to the images; all 0 for a clean one.
    bool mayBeMixed = false;     // of images from several sets, since some places lack one
    size_t leftOut = 0;          // images of another direction or size, or without a place
    size_t doubled = 0;          // images that lie where a shown one does, in some places only
    double placeErrorMm = 0;     // the farthest that a slice lies from its own position, if that or a gap between two
                                 // is wrong by half a step
    double spacingErrorMm = 0;   // the farthest that a pixel is off because its image has another pixel spacing
    size_t woven = 0;            // acquisitions whose slices alternate, each from another moment
    size_t superseded = 0;       // images that gave way to a later one of the same UID, which lies elsewhere

    String failure;   // why there is no volume

    size_t CountUndecoded() const;
    bool HasLostFiles() const;      // of some slices: no longer those that were listed
    String DescribeFlaws() const;   // a line for each; empty for a clean volume
    String DescribeSets() const;    // a line that tells which of several images at each place are shown, or none
};

}
