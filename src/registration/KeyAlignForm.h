#pragma once

#include "foundation/Instance.h"
#include "gui/forms/MinimalForm.h"
#include "views/SettingsBindings.h"

namespace osmara {

class KeyAlignView;

// The quad view: three slices and the 3D scene over the whole window, and beside them the modes that tell what the hand
// holds. It lies behind all other forms.
class KeyAlignForm : public MinimalForm {
public:
    KeyAlignForm(String name, int top, int left, int width, int height);
    void Connect() override;

    void Show(bool raise) override;
    void Hide() override;
    void OnUpdate() override;
    void DrawOverlay() override;
    void OnLeftClick(MouseEventArgs& event) override { event.handled = true; }
    bool OnKey(unsigned) override { return true; }

private:
    using Mode = bool CurrentDrawSettings::*;
    std::shared_ptr<Control> MakeColumn();
    void FillWindow();

    static void OnModeChecked(Mode chosen);   // the others go off; all of them without one
    static void OnAnatomyChanged();
    static void OnImagesChanged();
    static void OnZoomIn();
    static void OnZoomOut();
    static void OnReset();

    const std::shared_ptr<KeyAlignView> axial;
    SettingsBindings bindings;
    glm::ivec3 filled{0};   // top, width and height that it was laid out for
};

inline Instance<KeyAlignForm> KeyAlignFormInstance;

}
