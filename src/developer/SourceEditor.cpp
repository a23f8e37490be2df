#include "developer/SourceEditor.h"

#include "gl/text/Font.h"
#include "gui/layouts/Layouts.h"
#include "gui/layouts/ScrollingControl.h"
#include "gui/layouts/Spacer.h"
#include "gui/widgets/TextBox.h"

namespace osmara {

std::shared_ptr<TextBox> MakeSourceEditor(int width)
{
    constexpr bool multiLine = true, wordWrap = false;
    const auto editor = MakeControl<TextBox>("EditorTextbox", 0, 0, width, multiLine, wordWrap, TextEdit::KeepCase);
    editor->SetFont(FixedFont);
    return editor;
}

// Returns a layout with the row of buttons above the editor. The editor has scroll bars, and takes all the space that
// the form has.
std::shared_ptr<Control> PlaceEditorBelow(const std::shared_ptr<Control>& row, const std::shared_ptr<TextBox>& editor,
                                          int width, int height)
{
    const auto scroller = MakeControl<ScrollingControl>("ScrollEditor", 0, 0, width, height);
    scroller->SetContent(editor);
    const auto layout = MakeControl<VerticalLayout>();
    layout->AddContent(row);
    layout->AddContent(DefaultSpacer());
    layout->AddContent(MakeControl<StretchFullLayout>(scroller));
    return layout;
}

}
