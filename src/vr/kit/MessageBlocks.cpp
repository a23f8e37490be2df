#include "vr/kit/MessageBlocks.h"

#include "gl/text/TextMetrics.h"
#include "gl/textures/GLTexture.h"
#include "gui/tasks/Workers.h"

#include <algorithm>

namespace osmara {

MessageBlocks ParseMessage(const String& text)
{
    String plain = text.ReplaceAll("\t\t\t", "\t").ReplaceAll("\t\t", "\t");
    for (const char* lineBreak : {"<BR>", "<br>", "<Br>", "<bR>"})
        plain = plain.ReplaceAll(lineBreak, "\n");

    MessageBlocks lines;
    for (PageBlock& line : ParsePage(plain))
        lines.push_back({std::move(line)});
    return lines;
}

bool LoadPictures(MessageBlocks& lines)
{
    PagePictureBudget budget;
    for (MessageBlock& line : lines)
        if (line.kind == PageBlock::Picture && !ProgramIsEnding())
            line.picture = LoadPagePicture(line.target, budget);
    return std::ranges::any_of(lines, [](const MessageBlock& line) { return line.picture != nullptr; });
}

MessageBlocks LayOut(const MessageBlocks& lines, const TextMetrics& font, float wrapWidth)
{
    MessageBlocks blocks;
    float bottom = 0;
    const auto add = [&](const MessageBlock& line, String text, float width, float height) {
        blocks.push_back({{line.kind, std::move(text), line.id, line.target}, line.picture, bottom, width, height});
        bottom += height;
    };
    // Links are wrapped, too. Otherwise the panel's edge could hide the end of a finding, which may say "left" or
    // "right".
    const auto addText = [&](const MessageBlock& line, const String& indent) {
        std::vector<String> parts = font.WrapText(line.text, std::max(int(wrapWidth) - font.GetTextWidth(indent), 1));
        if (parts.empty())
            parts.emplace_back();
        for (const String& part : parts)
            add(line, indent + part, float(font.GetTextWidth(indent + part)), float(font.GetLineHeight()));
    };

    for (const MessageBlock& line : lines) {
        if (line.kind == PageBlock::Rule)
            add(line, "- - -", wrapWidth, float(font.GetLineHeight()));
        else if (line.kind != PageBlock::Picture)
            addText(line, line.kind == PageBlock::Text ? "" : "\t");
        else if (line.picture && line.picture->Width() > 0 && line.picture->Height() > 0)
            add(line, "", wrapWidth, wrapWidth * float(line.picture->Height()) / float(line.picture->Width()));
    }
    return blocks;
}

MessageBlocks::const_iterator FindBlock(const MessageBlocks& blocks, float y)
{
    return std::ranges::partition_point(blocks,
                                        [y](const MessageBlock& block) { return block.top + block.height < y; });
}

}
