#pragma once

#include "gui/ControlGroup.h"

#include <array>

namespace osmara {

class BasicVolumeTexture;
class KeyView;
class ToggleButton;
class WindowHistogram;

// The left side of the form "Volumes": one small view of the scene with its switches, and the histogram.
class VolumePreview : public VerticalControlGroup {
public:
    enum Projection { Axial, Sagittal, Coronal, ThreeDimensional };

    VolumePreview(String name, int height);
    void Connect() override;

    Projection GetProjection() const { return projection; }

    // Call these on the main thread. ResizeViews makes the view two thirds of `previewHeight` wide and high, but no
    // wider than `greatestWidth`. UpdateViews applies the switches: the view shows either the selected volume, which
    // may be null, or all volumes.
    void ResizeViews(int previewHeight, int greatestWidth);
    void UpdateViews(const std::shared_ptr<BasicVolumeTexture>& selectedVolume);

private:
    std::shared_ptr<Control> MakeSwitches() const;
    void OnProjectionToggled(Projection chosen);
    void ConnectAlternatives(const std::shared_ptr<ToggleButton>& first, const std::shared_ptr<ToggleButton>& second);

    const std::array<std::shared_ptr<KeyView>, 4> views;   // indexed by Projection, like the toggles
    const std::array<std::shared_ptr<ToggleButton>, 4> projectionToggles;
    const std::shared_ptr<ToggleButton> allToggle, singleToggle;   // "Show Scans"
    const std::shared_ptr<ToggleButton> structuresOnToggle, structuresOffToggle;
    const std::shared_ptr<WindowHistogram> histogram;
    Relaxed<Projection> projection{Axial};
    int availableWidth = 0;   // the greatest width that ResizeViews allows
};

}
