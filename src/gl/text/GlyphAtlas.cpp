#include "gl/text/GlyphAtlas.h"

#include "foundation/Log.h"
#include "gl/text/RectPacker.h"
#include "platform/WindowsText.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_GLYPH_H

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>

namespace osmara {
namespace {

// How many columns and rows around a pixel are searched for the glyph's outline.
constexpr int outlineReach = 8;

// Texels around a glyph in which its distance field fades out: further away, the field is 0.
constexpr int margin = outlineReach;

struct Glyph {
    int code = 0;
    int width = 0, rows = 0;      // without the margin
    int left = 0, top = 0;        // from the pen on the baseline to the first column and row; may be negative
    std::vector<float> field{};   // with the margin
    int x = 0, y = 0;             // in the atlas

    bool IsEmpty() const { return width == 0 || rows == 0; }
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

// Returns null if the font can't load the character.
GlyphOwner LoadOutline(FT_Face face, int code)
{
    const FT_UInt glyphIndex = FT_Get_Char_Index(face, CodePointOfWindows1252(code));
    FT_Glyph outline = nullptr;
    const bool hasFailed = FT_Load_Glyph(face, glyphIndex, FT_LOAD_DEFAULT) || FT_Get_Glyph(face->glyph, &outline);
    return GlyphOwner(hasFailed ? nullptr : outline, FT_Done_Glyph);
}

// Turns an outline into a bitmap. Returns null if that fails.
GlyphOwner RenderOutline(GlyphOwner outline)
{
    FT_Glyph glyph = outline.get();
    FT_Vector* const noShift = nullptr;
    constexpr FT_Bool destroyOutline = true;
    if (FT_Glyph_To_Bitmap(&glyph, FT_RENDER_MODE_NORMAL, noShift, destroyOutline))
        return GlyphOwner(nullptr, FT_Done_Glyph);
    outline.release();   // FT_Glyph_To_Bitmap has destroyed it, and `glyph` is now the bitmap
    return GlyphOwner(glyph, FT_Done_Glyph);
}

// Takes a glyph that RenderOutline has returned, and computes its distance field.
Glyph MakeGlyph(int code, FT_Glyph image)
{
    const FT_BitmapGlyph rendered = reinterpret_cast<FT_BitmapGlyph>(image);
    const FT_Bitmap& pixels = rendered->bitmap;
    const GlyphBitmap bitmap{pixels.buffer, int(pixels.width), int(pixels.rows), pixels.pitch};
    Glyph glyph{.code = code, .width = bitmap.width, .rows = bitmap.rows, .left = rendered->left, .top = rendered->top};
    if (!glyph.IsEmpty())
        glyph.field = MakeField(glyph, bitmap);
    return glyph;
}

struct RenderedCharacter {
    int advance = 0;              // how far the pen moves, in pixels; 0 if the font can't load the character
    std::optional<Glyph> glyph;   // nullopt if there is nothing to draw, as for a blank
};

// Renders the glyph of a character, and finds out how far the pen moves: as far as the font says, but the next glyph
// must not begin before the right edge of this one.
RenderedCharacter RenderCharacter(FT_Face face, int code)
{
    GlyphOwner outline = LoadOutline(face, code);
    if (!outline)
        return {};
    const int fontAdvance = int(outline->advance.x >> fractionBitsOfGlyphAdvance);
    if (fontAdvance <= 0)
        return {};
    const GlyphOwner image = RenderOutline(std::move(outline));
    if (!image)
        return {.advance = fontAdvance, .glyph = std::nullopt};

    Glyph glyph = MakeGlyph(code, image.get());
    if (glyph.IsEmpty())
        return {.advance = fontAdvance, .glyph = std::nullopt};
    const int right = glyph.left + glyph.width;
    return {.advance = std::max(right, fontAdvance), .glyph = std::move(glyph)};
}

// Width and height of each glyph with its margin, one after the other, as RectPacker takes them.
std::vector<int> FieldSizes(const std::vector<Glyph>& glyphs)
{
    std::vector<int> sizes;
    for (const Glyph& glyph : glyphs)
        sizes.insert(sizes.end(), {glyph.FieldWidth(), glyph.FieldRows()});
    return sizes;
}

// Finds a position for each glyph in one square picture. Returns the length of its side, or 0 if they don't fit.
int PlaceGlyphs(std::vector<Glyph>& glyphs)
{
    const std::vector<int> sizes = FieldSizes(glyphs);
    const int largestSize = sizes.empty() ? 0 : std::ranges::max(sizes);
    constexpr int gap = 1, minSide = 256;
    constexpr int glyphsPerRow = 16;   // and as many rows, so that there is room for all 256 codes
    const int side = std::max(glyphsPerRow * (largestSize + gap), minSide);

    constexpr bool allowRotation = false;
    std::vector<std::vector<int>> bins;
    RectPacker().Pack(sizes, bins, side, allowRotation, gap);
    if (bins.size() != 1)
        return 0;
    const std::vector<int>& packed = bins[0];
    constexpr size_t numbersPerGlyph = 4;   // RectPacker returns index, x, y, and whether it was rotated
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
    static_assert(drawnMargin <= margin);   // otherwise, the neighbours in the atlas would be visible
    const int width = glyph.width + 2 * drawnMargin, height = glyph.rows + 2 * drawnMargin;
    const int leftFromPen = glyph.left - drawnMargin, topFromPen = -glyph.top - drawnMargin;   // y grows downwards
    const int leftInAtlas = glyph.x + margin - drawnMargin, topInAtlas = glyph.y + margin - drawnMargin;

    const auto corner = [&](int offsetX, int offsetY) {   // from the top left corner
        return GlyphVertex{float(leftFromPen + offsetX), float(topFromPen + offsetY),
                           float(leftInAtlas + offsetX) / atlasSide, float(topInAtlas + offsetY) / atlasSide};
    };
    return {corner(0, 0), corner(0, height), corner(width, height), corner(width, 0)};
}

// Copies the glyph's distance field to its position in the atlas, row by row.
void CopyField(const Glyph& glyph, GlyphAtlas& atlas)
{
    for (int row = 0; row < glyph.FieldRows(); ++row) {
        const auto source = glyph.field.begin() + row * glyph.FieldWidth();
        const auto target = atlas.texels.begin() + size_t(glyph.y + row) * atlas.side + glyph.x;
        std::copy_n(source, glyph.FieldWidth(), target);
    }
}

using FaceOwner = std::unique_ptr<FT_FaceRec_, FT_Error (*)(FT_Face)>;

// Returns null if the file is not a font. The face must be destroyed before the library.
FaceOwner OpenFace(FT_Library library, const std::string& fontFile, int pixelSize)
{
    constexpr FT_Long firstFace = 0;
    constexpr FT_UInt widthLikeHeight = 0;
    FT_Face face = nullptr;
    if (FT_New_Face(library, fontFile.c_str(), firstFace, &face))
        return FaceOwner(nullptr, FT_Done_Face);
    FaceOwner owner(face, FT_Done_Face);
    if (FT_Set_Pixel_Sizes(face, widthLikeHeight, FT_UInt(pixelSize)))
        owner.reset();
    return owner;
}

// Returns the squared distance from (x, y) to the nearest pixel whose value isn't `centre`, or nullopt if there is none
// within outlineReach.
std::optional<int> FindSquaredDistance(const GlyphBitmap& bitmap, int x, int y, int centre)
{
    const int firstRow = std::max(y - outlineReach, 0), lastRow = std::min(y + outlineReach, bitmap.rows - 1);
    const int firstColumn = std::max(x - outlineReach, 0), lastColumn = std::min(x + outlineReach, bitmap.width - 1);
    constexpr int notFound = std::numeric_limits<int>::max();
    int nearest = notFound;
    for (int row = firstRow; row <= lastRow; ++row)
        for (int column = firstColumn; column <= lastColumn; ++column)
            if (bitmap.pixels[row * bitmap.pitch + column] != centre)
                nearest = std::min(nearest, (column - x) * (column - x) + (row - y) * (row - y));
    return nearest == notFound ? std::nullopt : std::optional(nearest);
}

}

// Returns how far a pixel in or around the bitmap is from the glyph's outline: 0.5 on the outline, up to 1 inside the
// glyph, and down to 0 outside. Assumes that the outline is at the nearest pixel with another value.
float ComputeDistanceField(const GlyphBitmap& bitmap, int x, int y)
{
    const bool isInBitmap = x >= 0 && y >= 0 && x < bitmap.width && y < bitmap.rows;
    const int centre = isInBitmap ? bitmap.pixels[y * bitmap.pitch + x] : 0;
    const bool isInsideGlyph = centre >= 128;
    const std::optional<int> squaredDistance = FindSquaredDistance(bitmap, x, y, centre);
    if (!squaredDistance)   // there is no outline nearby
        return isInsideGlyph ? 1.f : 0.f;

    constexpr int maxSquaredDistance = 2 * outlineReach * outlineReach;                   // diagonally
    const float distance = std::sqrt(float(*squaredDistance) / maxSquaredDistance) / 2;   // 0 to 0.5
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
    const FaceOwner face = OpenFace(library, fontFile, pixelSize);
    if (!face)
        return std::nullopt;

    constexpr int lineGap = 2;
    GlyphAtlas atlas;
    atlas.lineHeight = int(face->size->metrics.height >> fractionBits) + lineGap;
    std::vector<Glyph> glyphs;
    for (int code = 0; code < int(atlas.advance.size()); ++code) {
        if (!IsDrawn(code))
            continue;
        RenderedCharacter character = RenderCharacter(face.get(), code);
        atlas.advance[code] = character.advance;
        if (character.glyph)
            glyphs.push_back(std::move(*character.glyph));
    }

    atlas.side = PlaceGlyphs(glyphs);
    if (atlas.side == 0) {
        Log("Unable to create Texture Atlas for Fonts");
        return std::nullopt;
    }
    atlas.texels.resize(size_t(atlas.side) * atlas.side);
    for (const Glyph& glyph : glyphs) {
        atlas.quads[glyph.code] = MakeQuad(glyph, atlas.side);
        CopyField(glyph, atlas);
    }
    return atlas;
}

}
