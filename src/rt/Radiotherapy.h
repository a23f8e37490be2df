#pragma once

namespace osmara {

// Plans, doses and the export of structures join the program. After diffusion, whose importer is to be asked first.
void AddRadiotherapy(struct FeatureTable& table);

}
