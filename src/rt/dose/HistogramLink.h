#pragma once

#include "gui/layouts/ListRow.h"
#include "rt/dose/HistogramFile.h"
#include "views/StructureRow.h"

namespace osmara {

class CheckBox;
class VolumeStatisticsForm;

// A histogram's row: a box that shows its statistics, the structure's name, and a box that removes the histogram.
class HistogramLink : public StructureRow<ListRow> {
public:
    static constexpr int TextWidth = 190;

    HistogramLink(String name, Histogram histogram, std::weak_ptr<VolumeStatisticsForm> form, String caption);
    void Connect() override;

    void SetBounds(int top, int left, int width, int height) override;
    void OnUpdate() override;
    void OnMouseMove(MouseEventArgs& event) override;
    void OnLeftClick(MouseEventArgs& event) override;

    const Histogram histogram;

private:
    class ChildLabel;
    void PostToForm(const char* task, void (VolumeStatisticsForm::*function)(const Histogram&)) const;

    const std::weak_ptr<VolumeStatisticsForm> form;
    const String caption;
    const std::shared_ptr<CheckBox> shownBox;
};

}
