#include "gui/widgets/HR.h"

#include "gui/Drawing.h"

namespace osmara {

HR::HR(String name, int top, int left, int width, int height) : Control(std::move(name), top, left, width, height) {}

// Ignores the height, so that layouts never make the line taller.
void HR::SetBounds(int newTop, int newLeft, int newWidth, int)
{
    Control::SetBounds(newTop, newLeft, newWidth, height);
}

void HR::Draw()
{
    SetGuiColor(Color::White);
    FillBox(0, height / 2 - 1, width, height / 2 + 1);
}

}
