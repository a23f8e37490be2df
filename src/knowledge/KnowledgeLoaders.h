#pragma once

namespace osmara {

struct FeatureTable;

// Everything that is read from the program's data folder at start.
void AddKnowledgeLoaders(FeatureTable& table);

}
