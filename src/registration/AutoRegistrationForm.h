#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"
#include "registration/DeformationGrid.h"
#include "volume/Histogram.h"

namespace osmara {

class BasicVolumeTexture;
class Button;
class DropDownBox;
class Element;
class ScrollingControl;
class VerticalControlGroup;
class VolumeTexture;
struct FeatureTable;

// The first channel of a histogram as a white line.
class HistogramControl : public Control {
public:
    using Control::Control;
    void Draw() override;

    Histogram::Bins bins;   // main thread
};

// A choice among a set's volumes, which keeps none of them.
class VolumeChoice {
public:
    explicit VolumeChoice(const char* boxName);

    const std::shared_ptr<DropDownBox> box;
    void List(const VolumeTexture& set);   // what was chosen stays so, if it is still there
    void Clear();
    std::shared_ptr<BasicVolumeTexture> Get() const;

private:
    std::vector<std::weak_ptr<BasicVolumeTexture>> listed;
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
    void ListVolumes();
    void OnTexturesModified();
    void OnPatientLeft();
    void ClearMeasure();

    const std::shared_ptr<Button> computeButton;
    VolumeChoice goals, grids;
    const std::shared_ptr<VerticalControlGroup> rows;
    const std::shared_ptr<ScrollingControl> scroll;
    const std::shared_ptr<HistogramControl> histogram;
    int32_t selectedElement = 0;
    std::weak_ptr<BasicVolumeTexture> measuredGoal, measuredGrid;   // which the curve is about
    std::unique_ptr<DeformationGrid> registrationGrid;              // moves nothing: for the template as it is
};

inline Instance<AutoRegistrationForm> AutoRegistrationFormInstance;

void AddFitMeasure(FeatureTable& table);

}
