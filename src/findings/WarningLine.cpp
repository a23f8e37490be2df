#include "findings/WarningLine.h"

#include "gui/FormParts.h"
#include "gui/tasks/FrameRequest.h"

namespace osmara {

// The form's layout sets position and size.
WarningLine::WarningLine() : VerticalControlGroup("WarningLine", 0, 0, 0, 0, !Direct) {}

// Returns whether the text has changed: the form then needs a new layout, because this line has another height.
bool WarningLine::SetWarning(const String& newText)
{
    if (newText == warningText)
        return false;
    warningText = newText;
    ClearChildren();   // without a label, the line has no height
    if (!warningText.empty()) {
        constexpr int fitText = 0;
        const auto label = MakeLabel("LabelNotice", fitText, warningText);
        label->textColor = Color::Yellow;
        AddAsChild(label);
    }
    RequestFrame();
    return true;
}

}
