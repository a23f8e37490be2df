#pragma once

#include "gui/Control.h"

namespace osmara {

// A gap of fixed size between widgets. Clicks on it go to its parent.
template <int W, int H>
class Spacer : public Control {
public:
    explicit Spacer(String name) : Control(std::move(name), 0, 0, W, H) {}

    bool IsSpacer() const override { return true; }
    void Update() override {}
    void Render() override {}
    void BringToFront() override {}
    void SetWidth(int) override {}
    void SetHeight(int) override {}
};

// All layouts share these spacers. So the position of a spacer is only valid in the layout that was placed last.
const std::shared_ptr<Control>& NullSpacer();      // 0 pixels
const std::shared_ptr<Control>& SingleSpacer();    // 1
const std::shared_ptr<Control>& TinySpacer();      // 2
const std::shared_ptr<Control>& DefaultSpacer();   // 4
const std::shared_ptr<Control>& DoubleSpacer();    // 8
const std::shared_ptr<Control>& QuadSpacer();      // 16

}
