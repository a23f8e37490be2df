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

// Returns the width that the text needs, with its margins.
int Label::SetText(String newText)
{
    MutexLock guard(linesLock);
    fullText = std::move(newText);
    LayOutText();
    return NeededWidth();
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

const TextMetrics& Label::Metrics() const
{
    static const TextMetrics noFont;   // all lengths are 0
    return font ? *font : noFont;
}

// Returns nothing if the text fits on a single line.
static std::vector<String> WrapIfNecessary(const TextMetrics& metrics, const String& text, int width)
{
    std::vector<String> lines = metrics.WrapText(text, width);
    if (lines.size() <= 1)
        lines.clear();
    return lines;
}

// Shortens the text to the width of the label, or wraps it. The height then follows from the number of lines. If the
// label has no width yet, a text of a single line determines it. The caller must hold linesLock.
void Label::LayOutText()
{
    const TextMetrics& metrics = Metrics();
    const int margins = marginLeft + marginRight;
    MutexLock guard(textLock);
    text = fullText;
    lines.clear();
    if (!text.empty() && fitToWidth) {
        text = metrics.FitText(text, width - margins - 1);
    } else if (!text.empty()) {
        lines = WrapIfNecessary(metrics, text, width - margins);   // without a width, only splits it at line breaks
        if (width == 0 && lines.empty())
            width = NextMultipleOf4(metrics.GetTextWidth(text) + margins);
    }
    height = NeededHeight();
}

// Returns the height of all lines. The caller must hold linesLock.
int Label::NeededHeight() const
{
    const bool isSingleLine = lines.empty();
    if (isSingleLine)
        return GuiMetrics().GetLineHeight();
    constexpr int verticalMargins = 4;
    return Metrics().GetLineHeight() * static_cast<int>(lines.size()) + verticalMargins;
}

// Returns the width of the longest line with the margins, or 0 if the label has no width. The caller must hold
// linesLock.
int Label::NeededWidth() const
{
    if (width == 0)
        return 0;
    MutexLock guard(textLock);
    const int textWidth = std::max(Metrics().GetMaxLineWidth(lines), Metrics().GetTextWidth(text));
    return textWidth + marginLeft + marginRight;
}

// Layouts call this. The label moves, but only takes the new size if it has none yet.
void Label::SetBounds(int newTop, int newLeft, int newWidth, int newHeight)
{
    SetTop(newTop);
    SetLeft(newLeft);
    const bool hasNoSize = GetWidth() == 0 && GetHeight() == 0;
    const bool isNewSizeValid = newWidth > 0 && newHeight > 0;
    if (hasNoSize && isNewSizeValid) {
        SetWidth(newWidth);
        SetHeight(newHeight);
    }
    MutexLock guard(linesLock);
    LayOutText();   // somebody may have changed the width directly since the last time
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
