#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"

namespace osmara {

class Button;
struct FeatureTable;

// The form for connecting to a surgical navigation system. This doesn't work yet, and the form says so.
class IGTLForm : public Form {
public:
    IGTLForm(String name, int top, int left, int width, int height);
    void Connect() override;

    void Disconnect();   // called before the program ends

private:
    const std::shared_ptr<Button> disconnectButton;
};

inline Instance<IGTLForm> IGTLFormInstance;

void AddNavigation(FeatureTable& table);

}
