#pragma once

namespace osmara {

// Adds "Diffusion", "Equalization" and "Hysteresis" to the registry. Each makes a new volume of a grey one, which joins
// the set of its input.
void RegisterScanFilters();

}
