#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"

namespace osmara {

class DataSynk;

// Asks which of the two shall stand straight in the views: the template or the scans.
class ReorientForm : public Form {
public:
    ReorientForm(String name, int top, int left, int width, int height)
        : Form(std::move(name), top, left, width, height, true)
    {
    }
    void Connect() override;

private:
    void OnButton(void (DataSynk::*reorient)());   // none for "Cancel"
};

inline Instance<ReorientForm> ReorientFormInstance;

}
