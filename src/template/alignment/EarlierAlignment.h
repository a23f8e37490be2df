#pragma once

#include "template/alignment/Alignment.h"

#include <optional>

namespace osmara {

class AlignmentFiles;

// As a hand has left the template on the scan in the version before, which had a file for each scan and body area. It
// is told once: what happens to it from then on counts.
std::optional<Alignment> TakeOverEarlierAlignment(AlignmentFiles& files, const BasicVolumeTexture& scan, int bodyArea);

}
