#pragma once

#include "gui/layouts/Panel.h"

namespace osmara {

// A row of a list: no higher than its content, whatever room is left below it.
class ListRow : public Panel {
public:
    explicit ListRow(String name) : Panel(std::move(name), 0, 0, 0, 0) {}

    void SetBounds(int top, int left, int width, int) override { Panel::SetBounds(top, left, width, 0); }
};

}
