#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"

namespace osmara {

class Button;
struct FeatureTable;

// The link to a surgical navigation system. None can be connected yet, and the form says so.
class IGTLForm : public Form {
public:
    IGTLForm(String name, int top, int left, int width, int height);
    void Connect() override;

    void Disconnect();   // before the program ends

private:
    const std::shared_ptr<Button> disconnectButton;
};

inline Instance<IGTLForm> IGTLFormInstance;

void AddNavigation(FeatureTable& table);

}
