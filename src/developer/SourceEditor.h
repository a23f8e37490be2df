#pragma once

#include "gui/Control.h"

namespace osmara {

class TextBox;

// What the two shader editors have in common: a field for source texts, and the place that it gets below a row of
// widgets, scrolled and as large as the form allows.
std::shared_ptr<TextBox> MakeSourceEditor(int width);
std::shared_ptr<Control> PlaceEditorBelow(const std::shared_ptr<Control>& row, const std::shared_ptr<TextBox>& editor,
                                          int width, int height);

}
