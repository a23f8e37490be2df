#pragma once

#include "foundation/String.h"

#include <vector>

namespace osmara {

class VolumeTexture;

// Whose scans these are, for the window's caption: with the option --show-patient-name the ID and name of each patient
// whose scan is visible, and a warning if the scans may be of several patients.
std::vector<String> DescribePatients(const VolumeTexture& scans);

}
