#pragma once

#include "gui/forms/Form.h"
#include "registration/DeformationGrid.h"

#include <atomic>

namespace osmara {

class Label;
class PictureToggleButton;
class Slider;

// What the two tools that bend the template share: a grid of their own, two sliders for the strength, and the imprint,
// after which picking and measuring go by the bent shapes too.
//
// Handlers only note what is wanted, and post. The passes run on the main thread, at most one task of them in a frame,
// and wait while an imprint reads a grid on the OpenGL worker.
class DeformationForm : public Form {
public:
    void Connect() override;
    void Show(bool raise) override;
    void ToggleVisible(bool raise) override;
    void OnUpdate() override;

protected:
    struct Texts {
        const char *className, *title, *gridName, *clearProgram, *caption, *help;
        std::vector<const char*> positionLabels;   // their names
    };
    DeformationForm(String name, int top, int left, int width, int height, Texts texts);

    bool IsActive() const;   // shown and switched on
    DeformationGrid::Strength GetStrength() const;
    void ResetSliders();
    void ShowPosition(size_t label, const glm::dvec3& position);
    void PostPass(const char* taskName);

    virtual bool RunWantedPass(DeformationGrid& grid) = 0;   // whether there was one, and it changed the grid
    virtual void OnReset();
    virtual void Forget() = 0;   // all that is of the body area which has gone

    const std::shared_ptr<Slider> massEffect, infiltration;

private:
    std::shared_ptr<Control> MakeButtonRow();
    DeformationGrid* ProvideGrid();
    void PerformPasses();
    void HandOverGrid();
    void OnPreviewToggled();
    void OnStamp();
    void OnStampOver(bool succeeded, bool wasOn, const std::shared_ptr<BasicVolumeTexture>& imprinted);
    void OnBodyAreaClosed();
    void Post(const char* taskName, void (DeformationForm::*method)());

    const Texts texts;
    const std::shared_ptr<PictureToggleButton> onOff, preview;
    const std::shared_ptr<PictureButton> resetButton;
    std::vector<std::shared_ptr<Label>> positionLabels;
    Relaxed<float> massEffectValue{0}, infiltrationValue{0};   // for the eye: the passes go by the sliders' positions
    std::atomic<bool> isPassWanted = false, isResetWanted = false;

    // Main thread
    std::unique_ptr<DeformationGrid> grid;
    bool hasNoRoom = false;   // for a grid; the user was told
    bool changed = false;     // since the last imprint
};

}
