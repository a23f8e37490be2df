#pragma once

#include "gui/layouts/ListRow.h"
#include "views/StructureRow.h"

namespace osmara {

class CheckBox;

// A structure's row in the export form. A click anywhere on it ticks or unticks it.
class ExportRTItem : public StructureRow<ListRow> {
public:
    explicit ExportRTItem(std::shared_ptr<Element> structure);
    void Connect() override;

    bool IsTicked() const;

    void OnLeftClick(MouseEventArgs& event) override;

private:
    class LinkLabel;

    const std::shared_ptr<CheckBox> box;
};

}
