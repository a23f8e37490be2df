#pragma once

namespace osmara {

struct FeatureTable;

// Lets the program find and use a headset, and adds the headset's form. Call this before there are other threads.
void AddHeadset(FeatureTable& table);

}
