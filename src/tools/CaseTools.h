#pragma once

namespace osmara {

// The tools for planning and showing a case: drawing, drill, proximity, presets and the overlay picture.
void AddCaseTools(struct FeatureTable& table);

}
