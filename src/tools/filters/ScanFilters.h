#pragma once

namespace osmara {

// Adds "Diffusion", "Equalization" and "Hysteresis" to the FilterRegistry. Each creates a new volume from a grey one,
// and adds it to the list of volumes that contains the original.
void RegisterScanFilters();

}
