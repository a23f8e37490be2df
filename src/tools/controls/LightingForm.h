#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"
#include "views/SettingsBindings.h"

namespace osmara {

// The light on scans and structures in the 3D view.
class LightingForm : public Form {
public:
    LightingForm(String name, int top, int left, int width, int height);
    void Connect() override;
    void OnUpdate() override { bindings.Update(); }

private:
    std::shared_ptr<Control> MakeSliderRow(const String& name, const char* caption, float CurrentDrawSettings::*setting,
                                           float defaultValue);
    static void OnShininessChanged(const String& typed);

    SettingsBindings bindings;
};

inline Instance<LightingForm> LightingFormInstance;

}
