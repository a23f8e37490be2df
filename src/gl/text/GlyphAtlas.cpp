#include "gl/text/GlyphAtlas.h"

#include "foundation/Log.h"
#include "gl/text/RectPacker.h"
#include "platform/WindowsText.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_GLYPH_H

#include <algorithm>
#include <cmath>
#include <memory>

namespace osmara {
namespace {

constexpr int margin = 8;   // texels around a glyph in which its distance field fades out

struct Glyph {
    int code = 0;
    int width = 0, rows = 0;    // without the margin
    int left = 0, top = 0;      // from the pen on the baseline to the first column and row; may be negative
    std::vector<float> field;   // with the margin
    int x = 0, y = 0;           // in the atlas

    int FieldWidth() const { return width + 2 * margin; }
    int FieldRows() const { return rows + 2 * margin; }
};

bool IsDrawn(int code)
{
    return (code >= 32 && code <= 126) || code >= 128;
}

// Computes the glyph's distance field, row by row from the top. On each side, it adds the margin to the bitmap.
std::vector<float> MakeField(const Glyph& glyph, const GlyphBitmap& bitmap)
{
    std::vector<float> field;
    field.reserve(size_t(glyph.FieldWidth()) * glyph.FieldRows());
    for (int y = -margin; y < bitmap.rows + margin; ++y)
        for (int x = -margin; x < bitmap.width + margin; ++x)
            field.push_back(ComputeDistanceField(bitmap, x, y));
    return field;
}

// FreeType returns lengths as whole numbers with this many bits behind the binary point.
constexpr int fractionBits = 6, fractionBitsOfGlyphAdvance = 16;

using GlyphOwner = std::unique_ptr<FT_GlyphRec, void (*)(FT_Glyph)>;

// Renders a character and computes its distance field. Returns false if there is nothing to draw, as for a blank.
// `advance` is how far the pen moves for this character; it stays as it is if the font can't load the character.
bool RenderGlyph(FT_Face face, int code, int& advance, Glyph& glyph)
{
    const FT_UInt glyphIndex = FT_Get_Char_Index(face, CodePointOf(code));
    FT_Glyph outline = nullptr;
    if (FT_Load_Glyph(face, glyphIndex, FT_LOAD_DEFAULT) || FT_Get_Glyph(face->glyph, &outline))
        return false;
    GlyphOwner owner(outline, FT_Done_Glyph);
    advance = std::max(int(outline->advance.x >> fractionBitsOfGlyphAdvance), 0);
    if (advance == 0)
        return false;

    FT_Glyph image = outline;
    FT_Vector* const noShift = nullptr;
    constexpr FT_Bool destroyOutline = true;
    if (FT_Glyph_To_Bitmap(&image, FT_RENDER_MODE_NORMAL, noShift, destroyOutline))
        return false;
    owner.release();   // FT_Glyph_To_Bitmap has destroyed the outline
    owner.reset(image);

    const FT_BitmapGlyph rendered = reinterpret_cast<FT_BitmapGlyph>(image);
    const GlyphBitmap bitmap{rendered->bitmap.buffer, int(rendered->bitmap.width), int(rendered->bitmap.rows),
                             rendered->bitmap.pitch};
    glyph.code = code;
    glyph.left = rendered->left;
    glyph.top = rendered->top;
    glyph.rows = bitmap.rows;
    glyph.width = bitmap.width;
    const bool isEmpty = glyph.width == 0 || glyph.rows == 0;
    if (!isEmpty || code == ' ') {
        const int right = glyph.left + glyph.width;
        advance =
            std::max(right, int(face->glyph->advance.x >> fractionBits));   // the next glyph begins behind this one
    }
    if (!isEmpty)
        glyph.field = MakeField(glyph, bitmap);
    return !isEmpty;
}

// Finds a position for each glyph in one square picture. Returns the length of its side, or 0 if they don't fit.
int Pack(std::vector<Glyph>& glyphs)
{
    std::vector<int> sizes;   // width and height of each glyph, one after the other
    int largestSize = 0;
    for (const Glyph& glyph : glyphs) {
        sizes.insert(sizes.end(), {glyph.FieldWidth(), glyph.FieldRows()});
        largestSize = std::max({largestSize, glyph.FieldWidth(), glyph.FieldRows()});
    }

    constexpr int gap = 1, glyphsPerRow = 16, minSide = 256;   // there are at most 16 x 16 glyphs
    constexpr bool allowRotation = false;
    const int side = std::max(glyphsPerRow * (largestSize + gap), minSide);
    std::vector<std::vector<int>> bins;
    RectPacker().Pack(sizes, bins, side, allowRotation, gap);
    if (bins.size() != 1)
        return 0;

    const std::vector<int>& packed = bins[0];
    constexpr size_t numbersPerGlyph = 4;   // index, x, y, and whether it was rotated
    for (size_t i = 0; i < packed.size(); i += numbersPerGlyph) {
        Glyph& glyph = glyphs[packed[i]];
        glyph.x = packed[i + 1];
        glyph.y = packed[i + 2];
    }
    return side;
}

// Returns the rectangle in which to draw a glyph, in pixels from the pen on the baseline, together with its part of the
// atlas. This includes only two texels of the margin: the soft edge of a glyph is wider only in text that is drawn much
// smaller.
GlyphQuad MakeQuad(const Glyph& glyph, int atlasSide)
{
    constexpr int drawnMargin = 2;
    const int width = glyph.width + 2 * drawnMargin, height = glyph.rows + 2 * drawnMargin;
    const int left = glyph.left - drawnMargin, top = -glyph.top - drawnMargin;   // y grows downwards
    const int atlasLeft = glyph.x + margin - drawnMargin, atlasTop = glyph.y + margin - drawnMargin;

    const auto corner = [&](int right, int down) {
        return GlyphVertex{float(left + right), float(top + down), float(atlasLeft + right) / atlasSide,
                           float(atlasTop + down) / atlasSide};
    };
    return {corner(0, 0), corner(0, height), corner(width, height), corner(width, 0)};
}

}

// Returns how far a pixel in or around the bitmap is from the glyph's outline: 0.5 on the outline, up to 1 inside the
// glyph, and down to 0 outside. Assumes that the outline is at the nearest pixel with another value.
float ComputeDistanceField(const GlyphBitmap& bitmap, int x, int y)
{
    const auto valueAt = [&](int column, int row) { return bitmap.pixels[row * bitmap.pitch + column]; };
    const bool isInBitmap = x >= 0 && y >= 0 && x < bitmap.width && y < bitmap.rows;
    const int centre = isInBitmap ? valueAt(x, y) : 0;

    constexpr int reach = 8;   // columns and rows in each direction
    constexpr int maxSquaredDistance = 2 * reach * reach;
    int squaredDistance = maxSquaredDistance + 1;
    for (int row = std::max(y - reach, 0); row <= std::min(y + reach, bitmap.rows - 1); ++row)
        for (int column = std::max(x - reach, 0); column <= std::min(x + reach, bitmap.width - 1); ++column)
            if (valueAt(column, row) != centre)
                squaredDistance = std::min(squaredDistance, (column - x) * (column - x) + (row - y) * (row - y));

    const bool isInsideGlyph = centre >= 128;
    if (squaredDistance > maxSquaredDistance)   // there is no outline nearby
        return isInsideGlyph ? 1.f : 0.f;
    const float distance = std::sqrt(float(squaredDistance) / maxSquaredDistance) / 2;   // 0 to 0.5
    return isInsideGlyph ? 0.5f + distance : 0.5f - distance;
}

// Renders all characters of Windows-1252 as distance fields, and copies them into one picture. Returns nullopt if the
// file is not a font, or if the glyphs don't fit into the picture.
std::optional<GlyphAtlas> MakeGlyphAtlas(const std::string& fontFile, int pixelSize)
{
    FT_Library library = nullptr;
    if (FT_Init_FreeType(&library))
        return std::nullopt;
    const std::unique_ptr<FT_LibraryRec_, FT_Error (*)(FT_Library)> libraryOwner(library, FT_Done_FreeType);
    constexpr FT_Long firstFace = 0;
    FT_Face face = nullptr;
    if (FT_New_Face(library, fontFile.c_str(), firstFace, &face))
        return std::nullopt;
    const std::unique_ptr<FT_FaceRec_, FT_Error (*)(FT_Face)> faceOwner(face, FT_Done_Face);
    constexpr FT_UInt widthLikeHeight = 0;
    if (FT_Set_Pixel_Sizes(face, widthLikeHeight, FT_UInt(pixelSize)))
        return std::nullopt;

    constexpr int lineGap = 2;
    GlyphAtlas atlas;
    atlas.lineHeight = int(face->size->metrics.height >> fractionBits) + lineGap;
    std::vector<Glyph> glyphs;
    for (int code = 0; code < 256; ++code) {
        Glyph glyph;
        if (IsDrawn(code) && RenderGlyph(face, code, atlas.advance[code], glyph))
            glyphs.push_back(std::move(glyph));
    }

    atlas.side = Pack(glyphs);
    if (atlas.side == 0) {
        Log("Unable to create Texture Atlas for Fonts");
        return std::nullopt;
    }
    atlas.texels.resize(size_t(atlas.side) * atlas.side);
    for (const Glyph& glyph : glyphs) {
        atlas.quads[glyph.code] = MakeQuad(glyph, atlas.side);
        for (int row = 0; row < glyph.FieldRows(); ++row) {
            const auto source = glyph.field.begin() + row * glyph.FieldWidth();
            const auto target = atlas.texels.begin() + size_t(glyph.y + row) * atlas.side + glyph.x;
            std::copy_n(source, glyph.FieldWidth(), target);
        }
    }
    return atlas;
}

}
