#pragma once

#include "foundation/Instance.h"
#include "gui/forms/MinimalForm.h"

namespace osmara {

class ControlGroup;
class ScrollingControl;
class VolumePreview;
class VolumeTexture;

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
    void FitPreview();
    void MakeRows(int rowWidth);
    void AddRowsOf(const VolumeTexture& volumes, int rowWidth);
    void AddRow(const std::shared_ptr<Control>& row);
    void UpdateTitle(const VolumeTexture& scans);

    const std::shared_ptr<VolumePreview> preview;   // at the left
    const std::shared_ptr<ControlGroup> rows;
    const std::shared_ptr<ScrollingControl> rowScroller;
    std::shared_ptr<Control> buttons;   // below the rows

    // Only used on the main thread
    glm::ivec2 fittedWindowSize{0};   // to which FillWindow has last fitted the form
    bool isTitleOutdated = true;
};

inline Instance<VolumeForm> VolumeFormInstance;

}
