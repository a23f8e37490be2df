#pragma once

#include "gui/forms/Form.h"
#include "gui/tasks/ProgressIndicator.h"

namespace osmara {

// A bar that fills up, or a part of it that runs from left to right while nobody knows the total; a message below it.
class ProgressBarControl : public Control, public ProgressIndicator {
public:
    explicit ProgressBarControl(String name);

    void SetMessage(String message);
    void OnUpdate() override;
    void Draw() override;
};

// The window of a long job, which may call it from any thread. ShownProgress keeps one on the screen while a job lasts.
class ProgressBarForm : public Form {
public:
    ProgressBarForm(String name, int top, int left);   // each one a line further down and right than the one before
    void Connect() override;

    void Start(int total);   // shows the form; 0 when nobody knows
    void Step();
    void SetMessage(String message);
    void Show(bool raise) override;   // on the root, wherever else the job has attached it

    const std::shared_ptr<ProgressBarControl> bar;
};

}
