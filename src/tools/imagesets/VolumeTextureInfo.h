#pragma once

#include "gui/layouts/Panel.h"
#include "volume/BasicVolumeTextureProtector.h"

namespace osmara {

class Button;
class DropDownBox;
class ToggleButton;
class VolumeTexture;

// A row of the list of volumes, as large as what is in it.
class VolumeTextureInfo : public Panel {
public:
    VolumeTextureInfo(String name, int top, int left, int width, int height);
    void SetBounds(int top, int left, int width, int height) override;

    const std::shared_ptr<Button> moveUp, moveDown;
    const std::shared_ptr<ToggleButton> visible;
    const std::shared_ptr<Button> remove;
};

// The row of one volume: what it is, and what can be done with it. The selected one has a border. Where the width that
// it is made with is too small for its parts side by side, they stand one below the other; 0 is any width.
class ScanVolumeTextureInfo : public VolumeTextureInfo, public BasicVolumeTextureProtector {
public:
    ScanVolumeTextureInfo(String name, int top, int left, int width, int height,
                          std::shared_ptr<BasicVolumeTexture> volume);
    void Connect() override;

    void OnUpdate() override;
    void OnLeftClick(MouseEventArgs& event) override;

    const std::shared_ptr<ToggleButton> deform;

private:
    using ListChange = void (VolumeTexture::*)(const std::shared_ptr<BasicVolumeTexture>&);

    std::shared_ptr<Control> MakeLayout(const BasicVolumeTexture& volume, int room) const;
    void SelectVolume();
    void ChangeList(ListChange change);
    void Move(ListChange change);
    void OnVisibleToggled(bool isShown);
    void OnRemove();
    void OnRemoveConfirmed(int answer);
    void OnDeformToggled();
    void OnDoFilter();

    const std::shared_ptr<DropDownBox> filterList;
    const std::shared_ptr<Button> doFilter;
};

// A row's "Deform" shows what its grid would do to the template, while there are rows to be seen: the meshes, by which
// pointer and reports go, stay as they are. Main thread.
void EndGridTrial();

}
