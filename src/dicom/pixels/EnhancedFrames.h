#pragma once

#include "dicom/pixels/FrameItems.h"

namespace osmara {

class String;

// Enhanced CT, MR and PET images, which the newest scanners write, have all slices in one file.
bool IsEnhanced(const String& sopClassUid);

FrameItems FindEnhancedFrames(DcmDataset& dataset);

}
