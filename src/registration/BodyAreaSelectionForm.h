#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"
#include "registration/TumorStaging.h"

#include <array>
#include <functional>

namespace osmara {

class Button;
class CheckBoxGroup;
class DropDownBox;
class GLDocument;
class Label;
class PictureToggleButton;
class ScrollingControl;
class VerticalControlGroup;
struct FeatureTable;

// The wizard at the beginning of the work: the patient's sex, the area of the body, and a tumour if there is one. Each
// choice leads on by itself; "Finish" opens the body area.
//
// All of it runs on the main thread; clicks come there as tasks.
class BodyAreaSelectionForm : public Form {
public:
    BodyAreaSelectionForm(String name, int top, int left, int width, int height);
    void Connect() override;

    void Restart();                  // the first page, with nothing chosen
    int GetBodyAreaNumber() const;   // of the choices made; -1 while they name none that can be opened
    void OnUpdate() override;

private:
    enum Step { Sex, BodyArea, Tumor, StepCount };
    using Pages = std::array<std::shared_ptr<Control>, StepCount>;
    using Action = void (BodyAreaSelectionForm::*)();

    std::shared_ptr<Control> MakeSteps() const;
    std::shared_ptr<Control> MakeButtonRow() const;
    std::shared_ptr<Control> MakeSexPage() const;
    std::shared_ptr<Control> MakeBodyAreaPage() const;
    std::shared_ptr<Control> MakeTumorPage() const;
    void ListenTo(const std::shared_ptr<PictureButton>& button, const char* task, Action action);
    void Post(const char* task, std::function<void()> action);

    void UpdateStep();
    void UpdateStepTexts();
    void Reset();   // the choices of this step and of all after it
    void Next();
    void OnReset();
    void OnBack();
    void OnGo();
    void OnSexChanged();
    void OnBodyAreaChosen();
    void EnableAvailableBodyAreas();
    bool IsMale() const;

    void ConnectTumorPage();
    void ClearTumor();
    void BuildTumorSites();
    void OnTumorSiteClicked(const String& site);
    void OnGetTumorInformation();
    void OnGoTumor(GLDocument& document);

    int step = Sex;
    TumorChoices tumor;
    std::shared_ptr<const TumorStageTable> stages;   // that the page was built from

    const std::shared_ptr<Label> stepsTitle;
    const std::array<std::shared_ptr<Label>, StepCount> stepLabels;
    const std::shared_ptr<PictureButton> resetButton, backButton, nextButton, finishButton, restartButton;
    const std::shared_ptr<Control> steps, buttonRow;   // in all pages

    const std::shared_ptr<PictureToggleButton> male, female;
    const std::shared_ptr<CheckBoxGroup> sexes;
    const std::array<std::shared_ptr<PictureToggleButton>, 5> areaButtons;
    const std::shared_ptr<CheckBoxGroup> areas;

    const std::shared_ptr<VerticalControlGroup> tumors;
    const std::shared_ptr<ScrollingControl> tumorScroll;
    const std::shared_ptr<Button> tumorDescription;
    const std::array<std::shared_ptr<DropDownBox>, 4> staging;
    const Pages pages;
};

inline Instance<BodyAreaSelectionForm> BodyAreaSelectionFormInstance;

void AddBodyAreaSelection(FeatureTable& table);

}
