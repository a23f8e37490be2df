#pragma once

#include <memory>
#include <vector>

namespace osmara {

class Element;

// What a structure's menu can have worked out. Any thread may ask; the user is told by message boxes, and the slow part
// runs on a worker.

// Against the plan's own dose; for the template's structures, against one that is shown. The histograms go to the
// statistics form.
void CalculateDVH(const std::shared_ptr<Element>& structure);
void CalculateDVHs(std::vector<std::shared_ptr<Element>> structures);   // at most 64

void CalculateVolume(const std::shared_ptr<Element>& structure);

// A new first volume: the structure's own scan, or the one under the template, as far as it lies inside.
void CreateStencilVolume(const std::shared_ptr<Element>& structure);

}
