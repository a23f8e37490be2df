#pragma once

#include "foundation/String.h"

#include <vector>

namespace osmara {

class VolumeTexture;

// Whose scans these are, as captions for the window: a warning if they may be of several patients, and with the option
// --show-patient-name the ID and name of each patient whose scan is visible.
std::vector<String> DescribePatients(const VolumeTexture& scans);

}
