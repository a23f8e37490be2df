#pragma once

namespace osmara {

struct FeatureTable;

// Lets the program find a headset, and gives it the form for one. Call this before there are other threads.
void AddHeadset(FeatureTable& table);

}
