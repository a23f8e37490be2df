#pragma once

namespace osmara {

// Lets every feature join the program.
void FillFeatureTable();

}
