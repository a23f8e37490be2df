#pragma once

#include "foundation/String.h"

#include <array>
#include <vector>

namespace osmara {

// The arithmetic of text: widths, tab stops, line breaks, the character under a point. All lengths are GUI pixels.
// Reads its tables only, so it may be used on any thread.
class TextMetrics {
public:
    int GetLineHeight() const { return lineHeight; }
    int GetTextWidth(const String& text) const;
    int GetMaxLineWidth(const std::vector<String>& lines) const;
    // These three know no tab stops: a tab has a fixed width.
    int GetPrefixWidth(const String& text, int count) const;
    int GetCharIndexAtX(double x, const String& line) const;
    String FitText(const String& text, int width) const;   // cut and ended with "..." when it does not fit

    // Counts the characters of all lines.
    int GetCharIndexAt(double x, double y, const std::vector<String>& lines) const;

    // Lines of less than the width, broken behind white space where there is some. With a width of 0 the text is only
    // split at its line breaks, and these stay at the ends of the lines.
    std::vector<String> WrapText(const String& text, int width) const;

protected:
    int Advance(char ch) const { return advance[static_cast<unsigned char>(ch)]; }
    int NextTabStop(int pen) const;
    void SetTabs(int tabCharacters, int gapCharacters);

    std::array<int, 256> advance{};   // by byte
    int tabWidth = 50;
    int minTabGap = 25;   // a stop nearer than this is passed over
    int lineHeight = 0;

private:
    size_t WrappedLength(const String& text, size_t start, int width) const;
};

}
