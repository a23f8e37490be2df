#include "gl/text/TextMetrics.h"

#include <algorithm>

namespace osmara {

// Returns the position after a tab at the position `pen`. Both are pixels from the beginning of the text.
int TextMetrics::NextTabStop(int pen) const
{
    const int nextStop = pen - pen % tabWidth + tabWidth;
    const bool isTooClose = nextStop - pen < minTabGap;
    return isTooClose ? nextStop + tabWidth : nextStop;
}

// Sets the distance between tab stops and the smallest width of a tab, as numbers of blanks. Call this after `advance`
// was filled, because it contains the width of a blank.
void TextMetrics::SetTabs(int tabCharacters, int gapCharacters)
{
    tabWidth = tabCharacters * Advance(' ');
    minTabGap = gapCharacters * Advance(' ');
    if (tabWidth <= 0) {   // as in a font that could not be loaded
        tabWidth = defaultTabWidth;
        minTabGap = defaultMinTabGap;
    }
    advance['\t'] = tabWidth;   // for functions that ignore the tab stops
}

int TextMetrics::GetTextWidth(const String& text) const
{
    int width = 0;
    for (const char ch : text)
        width = ch == '\t' ? NextTabStop(width) : width + Advance(ch);
    return width;
}

int TextMetrics::GetMaxLineWidth(const std::vector<String>& lines) const
{
    int maxWidth = 0;
    for (const String& line : lines)
        maxWidth = std::max(maxWidth, GetTextWidth(line));
    return maxWidth;
}

// The width of the first `count` characters. Each tab counts as one full distance between tab stops.
int TextMetrics::GetPrefixWidth(const String& text, int count) const
{
    int width = 0;
    for (int i = 0; i < std::min(count, int(text.size())); ++i)
        width += Advance(text[i]);
    return width;
}

// The last index at which a click can put the caret: behind a line break, it would be on the next line.
static int LastCaretIndex(const String& line)
{
    const int length = int(line.size());
    const bool endsWithLineBreak = length > 1 && line.back() == '\n';
    return endsWithLineBreak ? length - 1 : length;
}

// Returns the index at which a click puts the caret: before a character if x is in its left half, and otherwise behind
// it. x counts from the beginning of the line. Each tab counts as one full distance between tab stops.
int TextMetrics::GetCharIndexAtX(double x, const String& line) const
{
    int left = 0;   // of the character i
    for (int i = 0; i < int(line.size()); ++i) {
        const int width = Advance(line[i]);
        const int middle = left + width / 2, right = left + width;
        if (x < middle)
            return i;
        if (x < right)
            return i + 1;
        left = right;
    }
    const int lineWidth = left;
    return lineWidth == 0 ? 0 : LastCaretIndex(line);
}

// Returns the index at a point of a text with several lines. It counts the characters of all lines.
int TextMetrics::GetCharIndexAt(double x, double y, const std::vector<String>& lines) const
{
    if (lines.empty() || lineHeight <= 0)
        return 0;
    const int lastLine = int(lines.size()) - 1;
    const int clickedLine = std::clamp(int(y) / lineHeight, 0, lastLine);
    int lineStart = 0;
    for (int i = 0; i < clickedLine; ++i)
        lineStart += int(lines[i].size());
    return lineStart + GetCharIndexAtX(x, lines[clickedLine]);
}

// Cuts off what doesn't fit into the width, and ends the text with "...". If there is no room for a character and these
// dots, or if only the last character is too much, the text stays as it is, although it is too wide.
String TextMetrics::FitText(const String& text, int width) const
{
    if (GetTextWidth(text) < width)
        return text;
    const int widthBeforeDots = width - (GetTextWidth("...") + 1);
    size_t fittingCount = 0;   // of the characters that fit before the dots
    int fittingWidth = 0;
    while (fittingCount < text.size() && fittingWidth + Advance(text[fittingCount]) < widthBeforeDots) {
        fittingWidth += Advance(text[fittingCount]);
        ++fittingCount;
    }
    const bool losesOneCharacterAtMost = fittingCount + 1 >= text.size();
    if (fittingCount == 0 || losesOneCharacterAtMost)
        return text;
    return text.substr(0, fittingCount) + String("...");
}

// Splits the text at its line breaks, and each paragraph into lines that are narrower than `width`. With a width of 0,
// paragraphs stay whole and keep their line breaks.
std::vector<String> TextMetrics::WrapText(const String& text, int width) const
{
    std::vector<String> paragraphs = text.Split('\n');
    if (width <= 0) {
        for (size_t i = 0; i + 1 < paragraphs.size(); ++i)
            paragraphs[i] += '\n';
        return paragraphs;
    }

    std::vector<String> lines;
    for (const String& paragraph : paragraphs) {
        if (paragraph.empty())
            lines.emplace_back();
        for (size_t start = 0; start < paragraph.size();) {
            const size_t length = FindLineLength(paragraph, start, width);
            lines.push_back(paragraph.substr(start, length));
            start += length;
        }
    }
    return lines;
}

// Returns how many characters there are from `start` to the last blank before `end`, including this blank, or 0 if
// there is none. A blank at `start` doesn't count, because the line would consist of it alone.
static size_t LengthToLastBlank(const String& text, size_t start, size_t end)
{
    for (size_t i = end; i > start + 1; --i)
        if (IsSpace(text[i - 1]))
            return i - start;
    return 0;
}

// Returns how many characters from `start` on belong to the next line: at least one, however narrow the line is. The
// line ends after a blank if possible, and otherwise within a word.
size_t TextMetrics::FindLineLength(const String& text, size_t start, int width) const
{
    // Find the first character with which the line is no longer narrower than the width.
    size_t firstTooWide = start;
    int lineWidth = 0;
    for (; firstTooWide < text.size(); ++firstTooWide) {
        lineWidth = text[firstTooWide] == '\t' ? NextTabStop(lineWidth) : lineWidth + Advance(text[firstTooWide]);
        if (lineWidth >= width)
            break;
    }
    if (firstTooWide == text.size())
        return text.size() - start;

    // If this character is a blank that fills the line exactly, the line may end with it.
    const bool fillsLineExactly = lineWidth == width;
    const size_t lengthToBlank = LengthToLastBlank(text, start, fillsLineExactly ? firstTooWide + 1 : firstTooWide);
    if (lengthToBlank > 0)
        return lengthToBlank;

    // There is no blank to break after, so the line ends before this character, unless it is a blank or the only one.
    const size_t lengthBefore = firstTooWide - start;
    const bool isOnThisLine = IsSpace(text[firstTooWide]) || lengthBefore == 0;
    return isOnThisLine ? lengthBefore + 1 : lengthBefore;
}

}
