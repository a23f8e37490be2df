#pragma once

namespace osmara {

// Adds the forms of "QEV", which reports the structures that a tool touches, and of "Expert", which draws conclusions
// from them.
void AddFindings(struct FeatureTable& table);

}
