#pragma once

#include "template/alignment/Alignment.h"
#include "template/alignment/AlignmentFiles.h"

namespace osmara {

class BasicVolumeTexture;

// What the first version has kept for a scan, for all body areas: a file that goes by what the scan was called. It is
// never written.
Alignment ReadEarlier(const ParsedFiles<Alignment>& alignments, const BasicVolumeTexture& scan);

// Volume files have had a hash that tells their place, too. One on which a hand's work is kept by that keeps it.
void KeepEarlierHash(BasicVolumeTexture& file);

}
