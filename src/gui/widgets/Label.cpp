#include "gui/widgets/Label.h"

#include "gl/text/Font.h"
#include "gui/Drawing.h"
#include "gui/input/Cursor.h"
#include "gui/widgets/Menu.h"
#include "platform/TextToSpeech.h"

#include <GL/glew.h>
#include <algorithm>

namespace osmara {

Label::Label(String name, int top, int left, int width, String text, int alignment)
    : Control(std::move(name), top, left, width, GuiMetrics().GetLineHeight()), font(GuiFont), alignment(alignment)
{
    Label::SetText(std::move(text));
}

int Label::SetText(String newText)
{
    MutexLock guard(linesLock);
    fullText = std::move(newText);
    return LayOutText();
}

String Label::GetFullText() const
{
    MutexLock guard(linesLock);
    return fullText;
}

void Label::SetFont(std::shared_ptr<Font> newFont)
{
    MutexLock guard(linesLock);
    font.swap(newFont);   // the old font is destroyed only after the lock is released
    LayOutText();
}

std::shared_ptr<Font> Label::GetFont() const
{
    MutexLock guard(linesLock);
    return font;
}

static int NextMultipleOf4(int number)
{
    return number / 4 * 4 + 4;   // always greater than the number
}

// Wraps or shortens the full text for the current width of the label, and adapts the height. A label without a width
// becomes as wide as its text. Returns the width that the text needs, with its margins, or 0 if the label still has no
// width. The caller must hold linesLock.
int Label::LayOutText()
{
    static const TextMetrics noFont;   // all lengths are 0
    const TextMetrics& metrics = font ? *font : noFont;
    const int margins = marginLeft + marginRight;

    MutexLock guard(textLock);
    text = fullText;
    lines.clear();
    if (!text.empty() && fitToWidth)
        text = metrics.FitText(text, width - margins - 1);
    else if (!text.empty())
        WrapIntoLines(metrics, margins);
    constexpr int verticalMargins = 4;
    const bool isSingleLine = lines.empty();
    height = isSingleLine ? GuiMetrics().GetLineHeight()
                          : metrics.GetLineHeight() * static_cast<int>(lines.size()) + verticalMargins;

    if (width == 0)
        return 0;
    return std::max(metrics.GetMaxLineWidth(lines), metrics.GetTextWidth(text)) + margins;
}

// Leaves `lines` empty if the text fits on one line, which is then drawn from `text`. The caller must hold both locks.
void Label::WrapIntoLines(const TextMetrics& metrics, int margins)
{
    lines = metrics.WrapText(text, width - margins);
    if (lines.size() > 1)
        return;
    lines.clear();
    if (width == 0)
        width = NextMultipleOf4(metrics.GetTextWidth(text) + margins);
}

// Layouts move a label, but don't resize it, unless it has no size yet. The height then follows from the text.
void Label::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    SetTop(newTop);
    SetLeft(newLeft);
    const bool hasNoSize = GetWidth() == 0 && GetHeight() == 0;
    if (newWidth > 0 && newHeight > 0 && hasNoSize) {
        SetWidth(newWidth);
        SetHeight(newHeight);
    }
    MutexLock guard(linesLock);
    LayOutText();   // the width may also have been changed directly since the last time
}

// --- Drawing

void Label::Draw()
{
    DrawText(IsMouseOver() ? hoverBorderColor : textColor);
}

// The caller must hold linesLock, which guards the font. `y` is relative to the label.
void Label::DrawLine(const Color& color, const String& line, int y) const
{
    if (alignment == Left)
        font->DrawText(color, marginLeft, y, line);
    else if (alignment == Centred)
        font->DrawTextCentered(color, width / 2, y, line);
    else if (alignment == Right)
        font->DrawText(color, width - marginRight - font->GetTextWidth(line), y, line);
}

// A text that fits on one line is in `text`, and `lines` is then empty.
void Label::DrawText(const Color& color)
{
    if (disabled)
        FillRect(Color::DarkGrey);

    MutexLock linesGuard(linesLock);   // always before textLock, as in LayOutText
    MutexLock textGuard(textLock);
    if (!font)
        return;
    if (rotated)
        glRotated(-90, 0, 0, 1);   // the text then runs upwards
    const bool isSingleLine = lines.empty();
    if (isSingleLine)
        DrawLine(color, text, marginTop);
    for (size_t i = 0; i < lines.size(); ++i)
        DrawLine(color, lines[i], marginTop + static_cast<int>(i) * font->GetLineHeight());
}

// --- Input

void Label::OnMouseMove(MouseEventArgs& event)
{
    if (!event.handled)
        SetCursorShape(ArrowCursor);
}

// If no handler is connected, the event stays unhandled, so that the parent gets the click.
void Label::OnLeftClick(MouseEventArgs& event)
{
    if (event.handled || disabled || clicked.empty())
        return;
    SetKeyboardFocus(nullptr);   // ends typing in a text box
    clicked(SharedFromThisAs<Label>());
    event.handled = true;
}

// The speech program interprets markup, with which a text could make it open files. So all of it is escaped.
static void ReadAloud(const String& text)
{
    const String escaped = text.ReplaceAll("&", "&amp;").ReplaceAll("<", "&lt;").ReplaceAll(">", "&gt;");
    TextToSpeech::Get().Speak(ToUtf8(escaped));
}

// Opens a menu that offers to read the text aloud. The label may be deleted while the menu is open.
void Label::OnRightClick(MouseEventArgs& event)
{
    if (event.handled || contextMenuDisabled)
        return;
    const auto readThis = [weak = weak_from_this()] {
        if (const auto self = std::static_pointer_cast<Label>(weak.lock()))
            ReadAloud(self->GetFullText());
    };
    contextMenu = MakeControl<Menu>();
    contextMenu->AddItem("Read This", readThis);
    constexpr bool raise = true;
    contextMenu->Show(raise);
    event.handled = true;
}

}
