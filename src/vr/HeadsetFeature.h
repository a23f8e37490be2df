#pragma once

namespace osmara {

struct FeatureTable;

// Adds the search for a headset, and the form for one, to the program. Call this before there are other threads.
void AddHeadset(FeatureTable& table);

}
