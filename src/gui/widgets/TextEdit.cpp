#include "gui/widgets/TextEdit.h"

#include <algorithm>
#include <cctype>

namespace osmara {

static bool IsWordCharacter(char ch)
{
    return std::isalnum(static_cast<unsigned char>(ch));
}

TextEdit::TextEdit(bool multiLine, bool wordWrap, int caseMode)
    : multiLine(multiLine), wordWrap(wordWrap), caseMode(caseMode), metrics(std::make_shared<TextMetrics>())
{
    RebuildLines();
}

// Returns the whole text if nothing is selected.
String TextEdit::SelectedText() const
{
    if (!HasSelection())
        return text;
    const Range selection = SelectionInText();
    return text.Substring(selection.start, selection.end - selection.start);
}

// Returns the part of the text between caret and anchor, which themselves may be outside the text.
TextEdit::Range TextEdit::SelectionInText() const
{
    return {.start = std::clamp(std::min(caret, anchor), 0, Length()),
            .end = std::clamp(std::max(caret, anchor), 0, Length())};
}

// --- Lines

// Splits the text into lines again if necessary. Without new metrics, everything stays the same.
void TextEdit::SetMetrics(std::shared_ptr<const TextMetrics> newMetrics, int newWrapWidth)
{
    const bool isChanged = metrics != newMetrics || wrapWidth != newWrapWidth;
    if (!newMetrics || !isChanged)
        return;
    metrics = std::move(newMetrics);
    wrapWidth = newWrapWidth;
    if (wordWrap)
        RebuildLines();
}

void TextEdit::RebuildLines()
{
    constexpr bool reachesEndOfText = true;
    lines = SplitIntoLines(text, reachesEndOfText);
}

// `paragraph` has no line break. Without word wrap, or if it is empty, the result is a single line.
std::vector<String> TextEdit::WrapParagraph(const String& paragraph) const
{
    if (wordWrap && !paragraph.empty())
        return metrics->WrapText(paragraph, wrapWidth);
    return {paragraph};
}

// Splits whole paragraphs into the lines that are displayed. Each paragraph ends with a line break, except for the last
// one of the text. That one may be empty, but is always displayed. Without word wrap, its line gets a line break, too,
// because End and LastColumn place the caret in front of the last character of a line.
std::vector<String> TextEdit::SplitIntoLines(const String& paragraphs, bool reachEndOfText) const
{
    if (!multiLine)
        return {paragraphs.ReplaceAll("\n", " ")};

    std::vector<String> result;
    const auto addParagraph = [&](const String& paragraph, const char* ending) {
        for (String& line : WrapParagraph(paragraph))
            result.push_back(std::move(line));
        result.back() += ending;
    };
    const String displayed = ConvertCase(paragraphs);
    size_t start = 0;
    for (size_t lineBreak = displayed.find('\n'); lineBreak != String::npos; lineBreak = displayed.find('\n', start)) {
        addParagraph(displayed.substr(start, lineBreak - start), "\n");
        start = lineBreak + 1;
    }
    if (reachEndOfText)
        addParagraph(displayed.substr(start), wordWrap ? "" : "\n");
    return result;
}

// Returns the position at which the line begins.
int TextEdit::LineOffset(int line) const
{
    int offset = 0;
    for (int i = 0; i < line; ++i)
        offset += static_cast<int>(lines[i].size());
    return offset;
}

// A position between two lines belongs to the second one, where the caret is drawn. A position outside the text counts
// as its start or end.
TextEdit::LineAndColumn TextEdit::FindLineAndColumn(int position) const
{
    const auto lengthOf = [&](int line) { return static_cast<int>(lines[line].size()); };
    const int lastLine = static_cast<int>(lines.size()) - 1;
    int line = 0;
    int column = std::max(position, 0);
    while (line < lastLine && column >= lengthOf(line)) {
        column -= lengthOf(line);
        ++line;
    }
    return {line, std::min(column, lengthOf(line))};
}

// --- Changes

String TextEdit::ConvertCase(const String& typed) const
{
    if (caseMode == LowerCase)
        return typed.ToLower();
    if (caseMode == UpperCase)
        return typed.ToUpper();
    return typed;
}

// Returns the smallest step that turns one text into the other: without what is the same at their starts and ends.
// `start` is their position in the whole text.
static TextHistory::Step FindDifference(size_t start, const String& before, const String& after)
{
    const size_t shorterLength = std::min(before.size(), after.size());
    const auto firstDifference = std::mismatch(before.begin(), before.begin() + shorterLength, after.begin()).first;
    const size_t sameAtStart = firstDifference - before.begin();

    const size_t maxSameAtEnd = shorterLength - sameAtStart;   // no character may count for both
    const auto lastDifference = std::mismatch(before.rbegin(), before.rbegin() + maxSameAtEnd, after.rbegin()).first;
    const size_t sameAtEnd = lastDifference - before.rbegin();

    const size_t same = sameAtStart + sameAtEnd;
    return {.start = start + sameAtStart,
            .removed = before.substr(sameAtStart, before.size() - same),
            .inserted = after.substr(sameAtStart, after.size() - same)};
}

// Replaces the text between two positions. The history gets only the difference, because callers may set a long text
// again after each small change. Carriage returns are not inserted.
void TextEdit::Replace(int start, int end, const String& replacement)
{
    TextHistory::Step step = FindDifference(start, text.substr(start, end - start), replacement.RemoveAll("\r"));
    const bool changesText = !step.removed.empty() || !step.inserted.empty();
    if (!changesText)
        return;
    ReplaceWithoutHistory(step.start, step.removed, step.inserted);
    history.Add(std::move(step));
}

// Replaces `removed`, which begins at `start`, by `inserted`. The text may be long, so only the changed paragraphs are
// split into lines again. Caret and anchor stay the same.
void TextEdit::ReplaceWithoutHistory(size_t start, const String& removed, const String& inserted)
{
    const Paragraphs changed = FindParagraphs(start, start + removed.size());   // needs `lines` to match the text
    text.replace(start, removed.size(), inserted);

    const size_t newEnd = changed.end - removed.size() + inserted.size();
    const String newParagraphs = text.substr(changed.start, newEnd - changed.start);
    ReplaceLines(changed.firstLine, changed.endLine, SplitIntoLines(newParagraphs, changed.reachEndOfText));
}

// A paragraph may consist of several wrapped lines. Only the last of them ends with a line break.
bool TextEdit::EndsParagraph(size_t line) const
{
    return lines[line].back() == '\n';
}

TextEdit::LineStart TextEdit::NextLine(const LineStart& line) const
{
    return {.line = line.line + 1, .position = line.position + lines[line.line].size()};
}

// Returns the line that contains this position. The search begins at `line`, which must not be behind it.
TextEdit::LineStart TextEdit::FindLineAt(size_t position, LineStart line) const
{
    while (!IsLastLine(line.line) && NextLine(line).position <= position)
        line = NextLine(line);
    return line;
}

// Returns the first line of the paragraph that contains this position.
TextEdit::LineStart TextEdit::FindParagraphStart(size_t position) const
{
    constexpr LineStart startOfText;
    LineStart start = FindLineAt(position, startOfText);
    while (start.line > 0 && !EndsParagraph(start.line - 1)) {
        --start.line;
        start.position -= lines[start.line].size();
    }
    return start;
}

// Returns the paragraphs that contain the characters from `start` to `end`, including both.
TextEdit::Paragraphs TextEdit::FindParagraphs(size_t start, size_t end) const
{
    const LineStart first = FindParagraphStart(start);
    LineStart last = FindLineAt(end, first);
    while (!IsLastLine(last.line) && !EndsParagraph(last.line))
        last = NextLine(last);

    // The last line may be displayed with a line break that the text doesn't contain, so its length isn't used.
    const bool reachEndOfText = IsLastLine(last.line);
    return {.firstLine = first.line,
            .endLine = last.line + 1,
            .start = first.position,
            .end = reachEndOfText ? text.size() : NextLine(last).position,
            .reachEndOfText = reachEndOfText};
}

// Replaces the lines from `firstLine` to the one before `endLine`. As many as possible are overwritten, because
// inserting or erasing lines moves all those behind them in memory.
void TextEdit::ReplaceLines(size_t firstLine, size_t endLine, std::vector<String> newLines)
{
    const size_t oldCount = endLine - firstLine, newCount = newLines.size();
    const size_t overwrittenCount = std::min(oldCount, newCount);
    for (size_t i = 0; i < overwrittenCount; ++i)
        lines[firstLine + i] = std::move(newLines[i]);

    const auto endOfOverwritten = lines.begin() + firstLine + overwrittenCount;
    if (newCount > oldCount)
        lines.insert(endOfOverwritten, std::move_iterator(newLines.begin() + overwrittenCount),
                     std::move_iterator(newLines.end()));
    else
        lines.erase(endOfOverwritten, lines.begin() + endLine);
}

void TextEdit::SetText(const String& newText)
{
    Replace(0, Length(), ConvertCase(newText));
    caret = anchor = Length() - 1;   // in front of the last character; -1 if the text is empty
}

void TextEdit::SetTextWithoutUndo(const String& newText)
{
    SetText(newText);
    history = {};
}

// Replaces the selection. The caret stays in front of the new text.
void TextEdit::Paste(const String& pasted)
{
    const Range selection = SelectionInText();
    Replace(selection.start, selection.end, pasted);
    caret = anchor = selection.start;
}

// Replaces the selection, and moves the caret behind the new text.
void TextEdit::Insert(const String& inserted)
{
    const String newText = ConvertCase(inserted).RemoveAll("\r");   // a text never contains carriage returns
    Paste(newText);                                                 // leaves the caret in front of the new text
    caret += static_cast<int>(newText.size());
    anchor = caret;
}

// Removes the selection, otherwise the character behind the caret.
void TextEdit::Delete()
{
    if (HasSelection()) {
        Paste("");
    } else if (caret < Length()) {
        const int position = std::max(caret, 0);
        Replace(position, position + 1, "");
    }
}

// Removes the selection, otherwise the character in front of the caret.
void TextEdit::Backspace()
{
    if (!HasSelection())
        anchor = std::min(caret, Length()) - 1;   // selects that character
    Paste("");
}

// Returns how many tabs are at the start of the line that ends with the line break at this position.
static size_t CountTabsOfLine(const String& text, size_t lineBreak)
{
    const size_t previousLineBreak = lineBreak == 0 ? String::npos : text.rfind('\n', lineBreak - 1);
    const size_t lineStart = previousLineBreak == String::npos ? 0 : previousLineBreak + 1;
    return text.find_first_not_of('\t', lineStart) - lineStart;   // finds the line break at the latest
}

// With `indent`, the new line begins with as many tabs as the one before.
void TextEdit::Enter(bool indent)
{
    Insert("\n");
    if (!indent || !multiLine)
        return;
    const size_t newLineBreak = caret - 1;   // Insert has moved the caret behind it
    const size_t tabCount = CountTabsOfLine(text, newLineBreak);
    if (tabCount > 0)
        Insert(String(tabCount, '\t'));
}

// Inserts a tab, or indents all selected lines if there are several. With `back`, removes tabs instead. In a text with
// a single line, the key inserts no tab, and only ends the selection.
void TextEdit::Tab(bool back)
{
    if (!multiLine) {
        anchor = caret;
        return;
    }
    const int firstLine = FindLineAndColumn(std::min(caret, anchor)).line;
    const int lastLine = FindLineAndColumn(std::max(caret, anchor)).line;
    const bool areSeveralSelected = firstLine != lastLine;
    if (areSeveralSelected && back)
        UnindentLines(firstLine, lastLine);
    else if (areSeveralSelected)
        IndentLines(firstLine, lastLine);
    else if (back)
        RemoveSelectionAndTabBefore();
    else
        Insert("\t");
}

// Removes the selection together with a tab in front of it. But a tab that would then end the text stays.
void TextEdit::RemoveSelectionAndTabBefore()
{
    const Range selection = SelectionInText();
    const bool isBehindTab = selection.start > 0 && text[selection.start - 1] == '\t';
    const bool isAtEndOfText = selection.end == Length();
    const int start = isBehindTab && !isAtEndOfText ? selection.start - 1 : selection.start;
    Replace(start, selection.end, "");
    caret = anchor = start;
}

// Returns these lines as they are in the text. The displayed ones may have another case, and the last one may have a
// line break that the text lacks.
std::vector<String> TextEdit::LinesOfText(int firstLine, int lastLine) const
{
    std::vector<String> result;
    int start = LineOffset(firstLine);
    for (int i = firstLine; i <= lastLine; ++i) {
        const int length = static_cast<int>(lines[i].size());
        result.push_back(text.substr(start, length));
        start += length;
    }
    return result;
}

void TextEdit::ReplaceLinesOfText(int firstLine, int lastLine, const String& newLines)
{
    const int end = std::min(LineOffset(lastLine + 1), Length());   // see LinesOfText
    Replace(LineOffset(firstLine), end, newLines);
}

// Adds a tab to the start of each line. Caret and anchor, which are in the first and the last line, move with the text.
void TextEdit::IndentLines(int firstLine, int lastLine)
{
    String indented;
    for (const String& line : LinesOfText(firstLine, lastLine))
        indented += "\t" + line;
    ReplaceLinesOfText(firstLine, lastLine, indented);

    const int tabsInFirstLine = 1, tabsInAllLines = lastLine - firstLine + 1;
    const bool isCaretFirst = caret < anchor;
    caret += isCaretFirst ? tabsInFirstLine : tabsInAllLines;
    anchor += isCaretFirst ? tabsInAllLines : tabsInFirstLine;
}

// Removes one blank or tab from the start of each line that has one. Caret and anchor move with the text.
void TextEdit::UnindentLines(int firstLine, int lastLine)
{
    String unindented;
    std::vector<int> removedPositions;
    int lineStart = LineOffset(firstLine);
    for (const String& line : LinesOfText(firstLine, lastLine)) {
        const bool startsWithBlank = line.find_first_of(" \t\v\f") == 0;
        if (startsWithBlank)
            removedPositions.push_back(lineStart);
        unindented += startsWithBlank ? String(line.substr(1)) : line;
        lineStart += static_cast<int>(line.size());
    }
    ReplaceLinesOfText(firstLine, lastLine, unindented);

    const auto countRemovedBefore = [&](int position) {
        const auto firstBehind = std::lower_bound(removedPositions.begin(), removedPositions.end(), position);
        return static_cast<int>(firstBehind - removedPositions.begin());
    };
    caret -= countRemovedBefore(caret);
    anchor -= countRemovedBefore(anchor);
}

// Caret and anchor stay the same, and so may be beyond the end of the text afterwards.
void TextEdit::Undo()
{
    if (const TextHistory::Step* step = history.Undo())
        ReplaceWithoutHistory(step->start, step->inserted, step->removed);
}

void TextEdit::Redo()
{
    if (const TextHistory::Step* step = history.Redo())
        ReplaceWithoutHistory(step->start, step->removed, step->inserted);
}

// --- Caret movement

void TextEdit::MoveTo(int position, bool extendSelection)
{
    caret = std::clamp(position, 0, Length());
    if (!extendSelection)
        anchor = caret;
}

void TextEdit::SelectAll()
{
    anchor = 0;
    caret = Length();
}

// Moves the caret to the start of its line or, with `ofText` or word wrap, of the whole text.
void TextEdit::Home(bool extendSelection, bool ofText)
{
    const bool staysInLine = HasUnwrappedLines() && !ofText;
    const int position = staysInLine ? LineOffset(FindLineAndColumn(caret).line) : 0;
    MoveTo(position, extendSelection);
}

// Moves the caret to the end of its line or, with `ofText` or word wrap, of the whole text.
void TextEdit::End(bool extendSelection, bool ofText)
{
    const bool staysInLine = HasUnwrappedLines() && !ofText;
    const int position = staysInLine ? LineOffset(FindLineAndColumn(caret).line + 1) - 1 : Length();
    MoveTo(position, extendSelection);
}

// With `byWord`, jumps over letters and digits, and stops in front of the nearest other character.
void TextEdit::Left(bool extendSelection, bool byWord)
{
    int position = std::min(caret, Length()) - 1;   // -1 at the start of the text, which MoveTo corrects
    while (byWord && position > 0 && IsWordCharacter(text[position]))
        --position;
    MoveTo(position, extendSelection);
}

// Starting at `position`, returns the first one whose character is no letter or digit. The search ends at the last
// character of the text.
int TextEdit::FindWordEnd(int position) const
{
    const int lastCharacter = Length() - 1;
    while (position < lastCharacter && IsWordCharacter(text[position]))
        ++position;
    return std::min(position, lastCharacter);
}

void TextEdit::Right(bool extendSelection, bool byWord)
{
    const int nextPosition = std::max(caret, 0) + 1;
    const bool isAtEnd = caret >= Length();   // then the caret stays there, because MoveTo corrects the position
    MoveTo(byWord && !isAtEnd ? FindWordEnd(nextPosition) : nextPosition, extendSelection);
}

// Returns the last column where the caret can be in this line. Each line ends with a blank or a line break, and the
// caret stays in front of it. Only the last line of a wrapped text has neither.
int TextEdit::LastColumn(int line) const
{
    const int length = static_cast<int>(lines[line].size());
    const bool endsWithoutBlank = wordWrap && IsLastLine(line);
    return endsWithoutBlank ? length : std::max(length - 1, 0);
}

// Moves the caret to the character of another line that is nearest to it on the screen. `lineStep` is -1 for the line
// above, and 1 for the one below. If there is none, the caret stays.
void TextEdit::MoveVertically(int lineStep, bool extendSelection)
{
    const LineAndColumn start = FindLineAndColumn(caret);
    const int targetLine = start.line + lineStep;
    const bool hasTargetLine = targetLine >= 0 && targetLine < static_cast<int>(lines.size());
    if (!multiLine || !hasTargetLine) {
        MoveTo(caret, extendSelection);
        return;
    }
    const int caretX = metrics->GetPrefixWidth(lines[start.line], start.column);   // in pixels
    const int nearestColumn = metrics->GetCharIndexAtX(caretX, lines[targetLine]);
    const int column = std::min(nearestColumn, LastColumn(targetLine));
    MoveTo(LineOffset(targetLine) + column, extendSelection);
}

}
