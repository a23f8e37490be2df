#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"

namespace osmara {

struct FeatureTable;

// Shows the 3D scene a second time, in a form.
class BodyAreaTextureForm : public Form {
public:
    BodyAreaTextureForm(String name, int top, int left, int width, int height);
    void Connect() override;
};

inline Instance<BodyAreaTextureForm> BodyAreaTextureFormInstance;

void AddSecond3DView(FeatureTable& table);

}
