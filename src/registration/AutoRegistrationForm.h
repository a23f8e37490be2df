#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"
#include "registration/DeformationGrid.h"
#include "volume/Histogram.h"

namespace osmara {

class Button;
class DropDownBox;
class Element;
class ScrollingControl;
class VerticalControlGroup;
struct FeatureTable;

// The first channel of a histogram as a white line.
class HistogramControl : public Control {
public:
    using Control::Control;
    void Draw() override;

    Histogram::Bins bins;   // main thread
};

// The fit measure: which values a volume, best the scan's edges, has under a structure's surface. It moves nothing.
// All of it runs on the main thread, but for the filtering; clicks come there as tasks.
class AutoRegistrationForm : public Form {
public:
    AutoRegistrationForm(String name, int top, int left, int width, int height);
    void Connect() override;

    void OnCompute();
    void RefreshElements();
    void OnElementClicked(int elementId);
    void ShowEntropy();

private:
    void ListStructures(const std::vector<std::shared_ptr<Element>>& structures);
    void OnBodyAreaClosed();

    const std::shared_ptr<Button> computeButton;
    const std::shared_ptr<DropDownBox> goals, grids;
    const std::shared_ptr<VerticalControlGroup> rows;
    const std::shared_ptr<ScrollingControl> scroll;
    const std::shared_ptr<HistogramControl> histogram;
    int32_t selectedElement = 0;
    std::unique_ptr<DeformationGrid> registrationGrid;   // moves nothing: for the template as it is
};

inline Instance<AutoRegistrationForm> AutoRegistrationFormInstance;

void AddFitMeasure(FeatureTable& table);

}
