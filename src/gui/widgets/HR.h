#pragma once

#include "gui/Control.h"

namespace osmara {

// A white line between groups of rows. A layout stretches it sideways, but never makes it taller.
class HR : public Control {
public:
    HR(String name, int top, int left, int width, int height);

    void SetBounds(int top, int left, int width, int height) override;
    void Draw() override;
};

}
