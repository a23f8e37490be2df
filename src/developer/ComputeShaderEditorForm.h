#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"

namespace osmara {

class Button;
class DropDownBox;
class glComputeShader;
class TextBox;

// Shows the text of a compute program and compiles it anew: whoever uses the program then runs the new text.
class ComputeShaderEditorForm : public Form {
public:
    ComputeShaderEditorForm(String name, int top, int left, int width, int height);
    void Connect() override;
    void OnUpdate() override;

private:
    void Select(const String& programName);
    void Apply();

    const std::shared_ptr<DropDownBox> programList;
    const std::shared_ptr<TextBox> editor;
    const std::shared_ptr<Button> applyButton;
    std::weak_ptr<glComputeShader> selected;   // main thread; its owner may drop it at any time
};

inline Instance<ComputeShaderEditorForm> ComputeShaderEditorFormInstance;

}
