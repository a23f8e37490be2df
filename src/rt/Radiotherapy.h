#pragma once

namespace osmara {

// Adds plans, doses and the export of structures to the program.
void AddRadiotherapy(struct FeatureTable& table);

}
