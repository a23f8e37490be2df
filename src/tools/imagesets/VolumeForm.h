#pragma once

#include "foundation/Instance.h"
#include "gui/forms/MinimalForm.h"

namespace osmara {

class ControlGroup;
class ScrollingControl;
class VolumePreview;

// The form that the button "Volumes" opens: a row for each volume of the scene, beside a preview. It fills the window
// below the toolbar, behind all other forms, and closes when there are no scans.
class VolumeForm : public MinimalForm {
public:
    VolumeForm(String name, int top, int left, int width, int height);
    void Connect() override;

    bool IsShowing3DPreview() const;

    void Show(bool raise) override;
    void Hide() override;
    void OnUpdate() override;

private:
    void OnTexturesModified();
    void FillWindow();
    void MakeRows(int availableWidth);

    const std::shared_ptr<VolumePreview> leftSide;
    const std::shared_ptr<ControlGroup> volumes;
    const std::shared_ptr<ScrollingControl> scroll;
    std::shared_ptr<Control> buttons;

    // Only used on the main thread
    glm::ivec2 placedFor{0};   // the size of the window at the last layout
    bool isTitleOutdated = true;
};

inline Instance<VolumeForm> VolumeFormInstance;

}
