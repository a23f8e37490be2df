#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"

namespace osmara {

class EyeViewerControl;

// For the colleague at the desk: what both eyes see, and the switches for what is tracked.
class VRControlForm : public Form {
public:
    VRControlForm(String name, int top, int left, int width, int height);
    void Connect() override;

    void OnUpdate() override;

private:
    const std::shared_ptr<EyeViewerControl> eyes[2];
};

inline Instance<VRControlForm> VRControlFormInstance;

}
