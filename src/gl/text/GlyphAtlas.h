#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace osmara {

// An 8-bit picture of a glyph, top row first.
struct GlyphBitmap {
    const uint8_t* pixels = nullptr;
    int width = 0, rows = 0, pitch = 0;
};

// How far a place in or around the bitmap lies inside (above 0.5) or outside (below) the glyph's outline: 0 and 1 stand
// for the corner of a window of 17 x 17 pixels.
float ComputeDistanceField(const GlyphBitmap& bitmap, int x, int y);

struct GlyphVertex {
    float x, y, u, v;
};
using GlyphQuad = std::array<GlyphVertex, 4>;

// All glyphs of a face in one size as distance fields in one square picture, with all that is needed to place them.
// Codes 32 to 126 and 128 to 255 stand for the characters of those numbers.
struct GlyphAtlas {
    int lineHeight = 0;
    std::array<int, 256> advance{};
    // Pixels from the pen on the baseline, y downwards; zeros where there is no glyph.
    std::array<GlyphQuad, 256> quads{};
    int side = 0;
    std::vector<float> texels;
};

// Nothing when the file is no font or the glyphs do not fit into one picture.
std::optional<GlyphAtlas> MakeGlyphAtlas(const std::string& fontFile, int pixelSize);   // a real path

}
