#pragma once

class DcmDataset;
class DcmElement;
class DcmPixelSequence;

namespace osmara {

struct ImageGeometry;

// The parts of packed pixels as they came; null for all others. The first is a table of where the frames begin.
DcmPixelSequence* FindFragments(DcmElement& pixelData);

// Whether the packed frames of a JPEG, JPEG-LS or RLE image hold as many pixels as its geometry tells. The toolkit
// fills up what is missing, and calls it good. True for everything that is not packed.
bool HoldWholeFrames(DcmDataset& dataset, const ImageGeometry& geometry);

}
