#pragma once

#include "template/Alignment.h"
#include "template/AlignmentFiles.h"

namespace osmara {

class BasicVolumeTexture;

// What the first version has kept for a scan, for all body areas: a file that goes by what the scan was called. It is
// never written.
Alignment ReadEarlier(const ParsedFiles<Alignment>& alignments, const BasicVolumeTexture& scan);

}
