#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"

#include <boost/signals2/signal.hpp>

namespace osmara {

class Button;

// The menu item "Capture Mode" hides all forms except this one, whose button shows the others again.
class CaptureModeForm : public Form {
public:
    CaptureModeForm(String name, int top, int left, int width, int height);
    void Connect() override;

    boost::signals2::signal<void()> reverted;   // on the mouse input thread

private:
    const std::shared_ptr<Button> revertButton;
};

inline Instance<CaptureModeForm> CaptureModeFormInstance;

}
