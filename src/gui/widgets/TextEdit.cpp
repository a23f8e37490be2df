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
        const bool hasLineBreak = lineBreak != String::npos;
        const String paragraph = displayed.substr(start, lineBreak - start);
        if (wordWrap && !paragraph.empty())
            for (String& line : metrics->WrapText(paragraph, wrapWidth))
                result.push_back(std::move(line));
        else
            result.push_back(paragraph);

        if (hasLineBreak || !wordWrap)   // without word wrap, even the last line ends with a line break
            result.back() += '\n';
        if (!hasLineBreak)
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
    int column = std::max(position, 0);   // relative to the current line of the loop
    const int lastLine = static_cast<int>(lines.size()) - 1;
    for (int line = 0; line < lastLine; ++line) {
        const int length = static_cast<int>(lines[line].size());
        if (column < length)
            return {line, column};
        column -= length;
    }
    return {lastLine, std::min(column, static_cast<int>(lines[lastLine].size()))};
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

// Replaces the text between two positions. The history gets only the difference, because callers may set a long text
// again after each small change. Carriage returns are not inserted.
void TextEdit::Replace(int start, int end, const String& replacement)
{
    const String removed = text.substr(start, end - start), inserted = replacement.RemoveAll("\r");
    const size_t shorterLength = std::min(removed.size(), inserted.size());
    const auto firstDifference =
        std::mismatch(removed.begin(), removed.begin() + shorterLength, inserted.begin()).first;
    const size_t sameAtStart = firstDifference - removed.begin();
    const auto lastDifference =
        std::mismatch(removed.rbegin(), removed.rbegin() + (shorterLength - sameAtStart), inserted.rbegin()).first;
    const size_t sameAtEnd = lastDifference - removed.rbegin();

    const size_t same = sameAtStart + sameAtEnd;
    TextHistory::Step step{.start = start + sameAtStart,
                           .removed = removed.substr(sameAtStart, removed.size() - same),
                           .inserted = inserted.substr(sameAtStart, inserted.size() - same)};
    if (step.removed.empty() && step.inserted.empty())
        return;
    ReplaceWithoutHistory(step.start, step.removed, step.inserted);
    history.Add(std::move(step));
}

// Replaces `removed`, which begins at `start`, by `inserted`. The text may be long, so only the changed paragraphs are
// split into lines again. Caret and anchor stay the same.
void TextEdit::ReplaceWithoutHistory(size_t start, const String& removed, const String& inserted)
{
    const Paragraphs changed = FindParagraphs(start, start + removed.size());
    text.replace(start, removed.size(), inserted);
    const size_t newLength = changed.end - changed.start - removed.size() + inserted.size();
    const String newParagraphs = text.substr(changed.start, newLength);
    ReplaceLines(changed.firstLine, changed.endLine, SplitIntoLines(newParagraphs, changed.includesLast));
}

// Returns the paragraphs that contain the characters from `start` to `end`, including both. A paragraph ends with a
// line break, and may consist of several wrapped lines.
TextEdit::Paragraphs TextEdit::FindParagraphs(size_t start, size_t end) const
{
    Paragraphs found;
    size_t line = 0, lineStart = 0;
    const auto isLastLine = [&] { return line + 1 == lines.size(); };
    const auto nextLineStart = [&] { return lineStart + lines[line].size(); };
    const auto endsParagraph = [&] { return lines[line].back() == '\n'; };

    while (!isLastLine() && nextLineStart() <= start) {
        const bool startsParagraph = endsParagraph();   // the next line
        lineStart = nextLineStart();
        ++line;
        if (startsParagraph) {
            found.firstLine = line;
            found.start = lineStart;
        }
    }
    while (!isLastLine() && (nextLineStart() <= end || !endsParagraph())) {
        lineStart = nextLineStart();
        ++line;
    }

    found.endLine = line + 1;
    found.includesLast = isLastLine();
    // The last line may end with a line break that the text doesn't contain.
    found.end = isLastLine() ? text.size() : nextLineStart();
    return found;
}

// Overwrites the lines from `firstLine` to the one before `endLine`. All lines behind them only have to move in memory
// if the number of lines changes.
void TextEdit::ReplaceLines(size_t firstLine, size_t endLine, std::vector<String> newLines)
{
    const auto oldBegin = lines.begin() + firstLine, oldEnd = lines.begin() + endLine;
    const size_t overwritten = std::min(endLine - firstLine, newLines.size());
    std::move(newLines.begin(), newLines.begin() + overwritten, oldBegin);
    if (overwritten < newLines.size())
        lines.insert(oldBegin + overwritten, std::move_iterator(newLines.begin() + overwritten),
                     std::move_iterator(newLines.end()));
    else
        lines.erase(oldBegin + overwritten, oldEnd);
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
    Paste(ConvertCase(inserted));
    const int insertedLength = Length() - lengthWithoutSelection;   // without the carriage returns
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

// With `indent`, the new line begins with as many tabs as the one before.
void TextEdit::Enter(bool indent)
{
    Insert("\n");
    if (!indent || !multiLine)
        return;
    const size_t newLineBreak = caret - 1;
    const size_t previousLineBreak = newLineBreak == 0 ? String::npos : text.rfind('\n', newLineBreak - 1);
    const size_t lineStart = previousLineBreak == String::npos ? 0 : previousLineBreak + 1;
    const size_t tabCount = text.find_first_not_of('\t', lineStart) - lineStart;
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

// Also removes the selection itself. At the end of the text, the tab stays.
void TextEdit::RemoveTabBeforeSelection()
{
    const Range selection = SelectionInText();
    const bool isInsideText = selection.start > 0 && selection.end < Length();
    const bool followsTab = isInsideText && text[selection.start - 1] == '\t';
    caret = followsTab ? selection.start - 1 : selection.start;
    anchor = selection.end;
    Paste("");
}

// Adds a tab to the start of each line or, with `back`, removes one blank or tab from there. Caret and anchor move with
// the text, so that the same characters remain selected.
void TextEdit::IndentLines(int firstLine, int lastLine, bool back)
{
    const bool isCaretFirst = caret < anchor;
    const int selectionStart = std::min(caret, anchor), selectionEnd = std::max(caret, anchor);
    int newSelectionStart = selectionStart, newSelectionEnd = selectionEnd;
    const int start = LineOffset(firstLine);
    int lineStart = start;
    String indentedLines;
    for (int i = firstLine; i <= lastLine; ++i) {
        const String line = text.substr(lineStart, lines[i].size());   // not lines[i], whose case may differ
        const bool startsWithBlank = line.find_first_of(" \t\v\f") == 0;
        if (!back) {
            indentedLines += "\t" + line;
            if (i == firstLine)
                ++newSelectionStart;
            ++newSelectionEnd;
        } else if (startsWithBlank) {
            indentedLines += line.substr(1);
            if (lineStart < selectionStart)
                --newSelectionStart;
            if (lineStart < selectionEnd)
                --newSelectionEnd;
        } else {
            indentedLines += line;
        }
        lineStart += static_cast<int>(lines[i].size());
    }
    // The last line may have a line break that the text doesn't contain.
    const int end = std::min(lineStart, Length());
    Replace(start, end, indentedLines);
    caret = isCaretFirst ? newSelectionStart : newSelectionEnd;
    anchor = isCaretFirst ? newSelectionEnd : newSelectionStart;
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
    int position = std::min(caret, Length()) - 1;
    while (byWord && position > 0 && IsWordCharacter(text[position]))
        --position;
    MoveTo(position, extendSelection);
}

// With `byWord`, jumps over letters and digits. Such a jump never reaches the end of the text: it stops in front of the
// last character.
void TextEdit::Right(bool extendSelection, bool byWord)
{
    int position = std::max(caret, 0) + 1;
    while (byWord && position < Length() - 1 && IsWordCharacter(text[position]))
        ++position;
    if (byWord && caret < Length())
        position = std::min(position, Length() - 1);
    MoveTo(position, extendSelection);
}

// Moves the caret to the character of another line that is nearest to it on the screen. `lineStep` is -1 for the line
// above, and 1 for the one below. If there is none, the caret stays.
void TextEdit::MoveVertically(int lineStep, bool extendSelection)
{
    const LineAndColumn caretPosition = FindLineAndColumn(caret);
    const int targetLine = caretPosition.line + lineStep, lineCount = static_cast<int>(lines.size());
    const bool hasTargetLine = targetLine >= 0 && targetLine < lineCount;
    if (!multiLine || !hasTargetLine) {
        MoveTo(caret, extendSelection);
        return;
    }

    const String& line = lines[targetLine];
    const int caretX = metrics->GetPrefixWidth(lines[caretPosition.line], caretPosition.column);
    const int nearestColumn = metrics->GetCharIndexAtX(caretX, line);
    // Each line ends with a blank or a line break, and the caret stays in front of it. Only the last line of a wrapped
    // text has neither.
    const bool endsWithoutBlank = wordWrap && targetLine + 1 == lineCount;
    const int lineLength = static_cast<int>(line.size());
    const int lastColumn = endsWithoutBlank ? lineLength : std::max(lineLength - 1, 0);
    MoveTo(LineOffset(targetLine) + std::min(nearestColumn, lastColumn), extendSelection);
}

}
