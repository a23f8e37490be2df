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
    constexpr bool includesLast = true;
    lines = SplitIntoLines(text, includesLast);
}

// `paragraph` has no line break. Without word wrap, or if it is empty, the result is a single line.
std::vector<String> TextEdit::WrapParagraph(const String& paragraph) const
{
    if (wordWrap && !paragraph.empty())
        return metrics->WrapText(paragraph, wrapWidth);
    return {paragraph};
}

// Splits whole paragraphs into the lines that are displayed. `includesLast` means that they end with the last paragraph
// of the text, which has no line break of its own, and may be empty.
std::vector<String> TextEdit::SplitIntoLines(const String& paragraphs, bool includesLast) const
{
    if (!multiLine)
        return {paragraphs.ReplaceAll("\n", " ")};

    std::vector<String> result;
    const String displayed = ConvertCase(paragraphs);
    size_t start = 0;
    while (start < displayed.size() || includesLast) {
        const size_t lineBreak = displayed.find('\n', start);
        const bool isLast = lineBreak == String::npos;
        for (String& line : WrapParagraph(displayed.substr(start, lineBreak - start)))
            result.push_back(std::move(line));

        if (!isLast || !wordWrap)   // without word wrap, even the last line ends with a line break
            result.back() += '\n';
        if (isLast)
            break;
        start = lineBreak + 1;
    }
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
    // The paragraphs are found by the lines, so this must be done while these still fit the text.
    const Paragraphs changed = FindParagraphs(start, start + removed.size());
    text.replace(start, removed.size(), inserted);
    const size_t oldLength = changed.end - changed.start, newLength = oldLength - removed.size() + inserted.size();
    const String newParagraphs = text.substr(changed.start, newLength);
    ReplaceLines(changed.firstLine, changed.endLine, SplitIntoLines(newParagraphs, changed.includesLast));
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

// Returns the first line of the paragraph that contains this position.
TextEdit::LineStart TextEdit::FindParagraphStart(size_t position) const
{
    LineStart line, paragraph;
    while (!IsLastLine(line.line) && NextLine(line).position <= position) {
        const bool beginsParagraph = EndsParagraph(line.line);   // the next line
        line = NextLine(line);
        if (beginsParagraph)
            paragraph = line;
    }
    return paragraph;
}

// Returns the paragraphs that contain the characters from `start` to `end`, including both.
TextEdit::Paragraphs TextEdit::FindParagraphs(size_t start, size_t end) const
{
    const LineStart first = FindParagraphStart(start);
    LineStart last = first;
    while (!IsLastLine(last.line) && (NextLine(last).position <= end || !EndsParagraph(last.line)))
        last = NextLine(last);

    // The last line may end with a line break that the text doesn't contain.
    const bool includesLast = IsLastLine(last.line);
    const size_t endPosition = includesLast ? text.size() : NextLine(last).position;
    return {.firstLine = first.line,
            .endLine = last.line + 1,
            .start = first.position,
            .end = endPosition,
            .includesLast = includesLast};
}

// Replaces the lines from `firstLine` to the one before `endLine`. As many of them as possible are overwritten: the
// lines behind them, which may be many, then only move in memory if the number of lines changes.
void TextEdit::ReplaceLines(size_t firstLine, size_t endLine, std::vector<String> newLines)
{
    const size_t overwrittenCount = std::min(endLine - firstLine, newLines.size());
    const auto endOfOverwriting = newLines.begin() + overwrittenCount;
    const auto endOfOverwritten = std::move(newLines.begin(), endOfOverwriting, lines.begin() + firstLine);
    if (overwrittenCount < newLines.size())
        lines.insert(endOfOverwritten, std::move_iterator(endOfOverwriting), std::move_iterator(newLines.end()));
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
    const Range selection = SelectionInText();
    const int lengthWithoutSelection = Length() - (selection.end - selection.start);
    Paste(ConvertCase(inserted));                                   // leaves the caret in front of the new text
    const int insertedLength = Length() - lengthWithoutSelection;   // Paste has left out the carriage returns
    caret = anchor = caret + insertedLength;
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

// Inserts a tab, or indents all selected lines if there are several. With `back`, removes tabs instead. A text with a
// single line can't contain tabs: there, the key only ends the selection.
void TextEdit::Tab(bool back)
{
    if (!multiLine) {
        anchor = caret;
        return;
    }
    const int firstLine = FindLineAndColumn(std::min(caret, anchor)).line;
    const int lastLine = FindLineAndColumn(std::max(caret, anchor)).line;
    if (firstLine != lastLine)
        IndentLines(firstLine, lastLine, back);
    else if (back)
        RemoveTabBeforeSelection();
    else
        Insert("\t");
}

// Removes the selection and, if there is one, the tab in front of it. Where the text ends with the selection, only the
// selection is removed.
void TextEdit::RemoveTabBeforeSelection()
{
    const Range selection = SelectionInText();
    const bool isInsideText = selection.start > 0 && selection.end < Length();
    const bool removesTab = isInsideText && text[selection.start - 1] == '\t';
    caret = removesTab ? selection.start - 1 : selection.start;
    anchor = selection.end;
    Paste("");   // replaces what is now selected
}

static String WithoutLeadingBlank(const String& line)
{
    const bool startsWithBlank = line.find_first_of(" \t\v\f") == 0;
    return startsWithBlank ? String(line.substr(1)) : line;
}

// Adds a tab to the start of each line or, with `back`, removes one blank or tab from there. Caret and anchor move with
// the text, so that the same characters remain selected.
void TextEdit::IndentLines(int firstLine, int lastLine, bool back)
{
    const bool isCaretFirst = caret < anchor;
    const Range selection{.start = std::min(caret, anchor), .end = std::max(caret, anchor)};
    Range newSelection = selection;
    const int start = LineOffset(firstLine);
    int lineStart = start;
    String newLines;
    for (int i = firstLine; i <= lastLine; ++i) {
        const String line = text.substr(lineStart, lines[i].size());   // not lines[i], whose case may differ
        const String newLine = back ? WithoutLeadingBlank(line) : String("\t" + line);
        newLines += newLine;

        // A new tab is in front of the selection in the first line, and inside it in the others. A removed blank only
        // moves what was behind it.
        const int growth = static_cast<int>(newLine.size()) - static_cast<int>(line.size());   // 1, 0 or -1
        const bool movesStart = back ? lineStart < selection.start : i == firstLine;
        const bool movesEnd = !back || lineStart < selection.end;
        if (movesStart)
            newSelection.start += growth;
        if (movesEnd)
            newSelection.end += growth;
        lineStart += static_cast<int>(lines[i].size());
    }
    const int end = std::min(lineStart, Length());   // the last line may have a line break that the text lacks
    Replace(start, end, newLines);
    caret = isCaretFirst ? newSelection.start : newSelection.end;
    anchor = isCaretFirst ? newSelection.end : newSelection.start;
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

// With `byWord`, jumps over letters and digits, and stops in front of the last character of the text at the latest.
void TextEdit::Right(bool extendSelection, bool byWord)
{
    const int lastCharacter = Length() - 1;
    int position = std::max(caret, 0) + 1;
    while (byWord && position < lastCharacter && IsWordCharacter(text[position]))
        ++position;
    const bool isAtEnd = caret >= Length();   // then the caret stays there
    if (byWord && !isAtEnd)
        position = std::min(position, lastCharacter);
    MoveTo(position, extendSelection);   // also corrects a position behind the end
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
