#pragma once

namespace osmara {

struct FeatureTable;

// "Controls", "Rendering", "Volumes" and the lighting form.
void AddViewTools(FeatureTable& table);

}
