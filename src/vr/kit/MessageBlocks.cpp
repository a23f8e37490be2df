#include "vr/kit/MessageBlocks.h"

#include "gl/text/TextMetrics.h"
#include "gl/textures/GLTexture.h"
#include "gui/tasks/Workers.h"

#include <algorithm>

namespace osmara {

// Returns a block for each line of the page, not yet measured. Two to four tabs in a row count as one.
MessageBlocks ParseMessage(const String& text)
{
    String page = text.ReplaceAll("\t\t\t", "\t").ReplaceAll("\t\t", "\t");
    for (const char* lineBreak : {"<BR>", "<br>", "<Br>", "<bR>"})   // ReplaceAll distinguishes upper and lower case
        page = page.ReplaceAll(lineBreak, "\n");

    MessageBlocks lines;
    for (PageBlock& line : ParsePage(page))
        lines.push_back({std::move(line)});
    return lines;
}

// Slow, so this runs on a thread of its own. Returns whether any picture was loaded.
bool LoadPictures(MessageBlocks& lines)
{
    PagePictureBudget budget;   // for all pictures of the page together
    for (MessageBlock& line : lines)
        if (line.kind == PageBlock::Picture && !ProgramIsEnding())
            line.picture = LoadPagePicture(line.target, budget);
    return std::ranges::any_of(lines, [](const MessageBlock& line) { return line.picture != nullptr; });
}

namespace {

// Places blocks below one another. Lengths are in pixels of the font.
class BlockColumn {
public:
    BlockColumn(const TextMetrics& font, float width) : font(font), width(width) {}

    // Links are wrapped, too. Otherwise the panel's edge could hide the end of a finding, which may say "left" or
    // "right".
    void AddWrapped(const MessageBlock& source, const String& indent)
    {
        const int textWidth = int(width) - font.GetTextWidth(indent);
        std::vector<String> lines = font.WrapText(source.text, std::max(textWidth, 1));
        if (lines.empty())
            lines.emplace_back();   // an empty line separates paragraphs
        for (const String& line : lines)
            AddLine(source, indent + line, float(font.GetTextWidth(indent + line)));
    }

    // Leaves out a picture that is not loaded, or has no size.
    void AddPicture(const MessageBlock& source)
    {
        if (source.picture && source.picture->Width() > 0 && source.picture->Height() > 0)
            Add(source, "", width, width * float(source.picture->Height()) / float(source.picture->Width()));
    }

    void AddRule(const MessageBlock& source) { AddLine(source, "- - -", width); }

    MessageBlocks blocks;

private:
    void AddLine(const MessageBlock& source, const String& text, float textWidth)
    {
        Add(source, text, textWidth, float(font.GetLineHeight()));
    }

    void Add(const MessageBlock& source, const String& text, float blockWidth, float height)
    {
        blocks.push_back(
            {{source.kind, text, source.id, source.target}, source.picture, columnHeight, blockWidth, height});
        columnHeight += height;
    }

    const TextMetrics& font;
    const float width;
    float columnHeight = 0;
};

}

// `wrapWidth` and the resulting positions are in pixels of the font.
MessageBlocks LayOutBlocks(const MessageBlocks& lines, const TextMetrics& font, float wrapWidth)
{
    BlockColumn column(font, wrapWidth);
    for (const MessageBlock& line : lines) {
        switch (line.kind) {
        case PageBlock::Rule:
            column.AddRule(line);
            break;
        case PageBlock::Picture:
            column.AddPicture(line);
            break;
        case PageBlock::Text:
            column.AddWrapped(line, "");
            break;
        case PageBlock::Link:
        case PageBlock::WebLink:
            column.AddWrapped(line, "\t");
            break;
        }
    }
    return std::move(column.blocks);
}

// Returns the first block that ends at the height `y` or below, or the end if there is none.
MessageBlocks::const_iterator FindBlock(const MessageBlocks& blocks, float y)
{
    const auto endsAbove = [y](const MessageBlock& block) { return block.top + block.height < y; };
    return std::ranges::partition_point(blocks, endsAbove);
}

}
