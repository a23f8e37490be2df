#pragma once

#include <cstddef>
#include <vector>

class DcmDataset;
class DcmElement;
class DcmItem;
class DcmPixelItem;
class DcmPixelSequence;

namespace osmara {

struct ImageGeometry;

// The parts of packed pixels as they came; null for all others. The first is a table of where the frames begin.
DcmPixelSequence* FindFragments(DcmElement& pixelData);

// Those of one frame. Throws where nothing tells where it begins.
std::vector<DcmPixelItem*> FragmentsOf(DcmPixelSequence& fragments, size_t frame, size_t frames);

// Columns, rows and frames alone, as the dataset tells them.
ImageGeometry ReadSize(DcmItem& dataset);

// Whether that many bytes can be a picture, or a stack, of that size.
bool CanHold(size_t bytes, const ImageGeometry& geometry);

// Whether packed frames hold as many pixels as the geometry tells, as far as that can be seen before they are unpacked.
// The toolkit makes room for whatever is claimed, fills up what is missing, and calls it good. True for everything that
// is not packed.
bool HoldWholeFrames(DcmDataset& dataset, const ImageGeometry& geometry);

}
