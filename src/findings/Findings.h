#pragma once

namespace osmara {

// The QEV tool, its report, and the expert.
void AddFindings(struct FeatureTable& table);

}
