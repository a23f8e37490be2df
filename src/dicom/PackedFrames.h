#pragma once

class DcmDataset;

namespace osmara {

struct ImageGeometry;

// Whether the packed frames of a JPEG, JPEG-LS or RLE image hold as many pixels as its geometry tells. The toolkit
// fills up what is missing, and calls it good. True for everything that is not packed.
bool HoldWholeFrames(DcmDataset& dataset, const ImageGeometry& geometry);

}
