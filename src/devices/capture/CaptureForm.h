#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"

namespace osmara {

class TextBox;

// The size of the grabber's source and the place of its picture. Every key applies and saves all of it.
class CaptureForm : public Form {
public:
    CaptureForm(String name, int top, int left, int width, int height);
    void Connect() override;
    void OnUpdate() override;

    const std::shared_ptr<TextBox> inputWidth, inputHeight, outputLeft, outputTop, outputWidth, outputHeight;

private:
    std::shared_ptr<Control> MakeButtons();
    void Apply();
    void OnButton();
};

inline Instance<CaptureForm> CaptureFormInstance;

}
