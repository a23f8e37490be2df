#pragma once

#include <memory>
#include <vector>

namespace osmara {

class Element;

// What a structure's menu can have worked out. Any thread may ask; the user is told by message boxes, and the slow part
// runs on a worker.

// Against the first dose of the structure's own plan, or else of the scene. The histograms go to the statistics form.
void CalculateDVH(const std::shared_ptr<Element>& structure);
void CalculateDVHs(std::vector<std::shared_ptr<Element>> structures);   // at most 64

void CalculateVolume(const std::shared_ptr<Element>& structure);

// A new first volume: the former one, as far as it lies inside the structure.
void CreateStencilVolume(const std::shared_ptr<Element>& structure);

}
