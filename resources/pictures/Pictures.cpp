#include "Pictures.h"

#include "Body.h"
#include "Room.h"

#include <cmath>
#include <string_view>

namespace osmara {

using namespace ink;

// What several pictures have in common. The tools' pictures are 32 x 32, on the dark face of a button.
namespace {

const Point middle(16, 16);

// A slice through the body, seen from above at a slant.
Shape Slice(double y, double size = 13)
{
    return Polygon({{16, y - size * 0.46}, {16 + size, y}, {16, y + size * 0.46}, {16 - size, y}}, 0.8);
}

Shape Page()
{
    return Polygon({{7, 3}, {19, 3}, {25, 9}, {25, 29}, {7, 29}}, 0.8);
}

void DrawPage(Picture& p)
{
    p.Fill(Page(), light);
    p.Fill(Polygon({{19, 2.5}, {25.5, 9}, {19, 9}}, 0.5), grey);
}

void DrawMagnifier(Picture& p, bool plus)
{
    p.Fill(Line({{20, 20}, {27.5, 27.5}}, 4.6), grey);
    p.Fill(Disc({13, 13}, 10), light);
    p.Fill(Disc({13, 13}, 7.4), dark);
    p.Fill(Line({{9, 13}, {17, 13}}, 2.6), blue);
    if (plus)
        p.Fill(Line({{13, 9}, {13, 17}}, 2.6), blue);
}

void DrawCheck(Picture& p, Ink color)
{
    p.Fill(Line({{7, 17.5}, {13.5, 24}, {26, 8.5}}, 5), color);
}

void DrawSwitch(Picture& p, bool on)
{
    p.Fill(Box(2, 9, 30, 23, 7), on ? green : grey);
    p.Fill(Disc({on ? 23.0 : 9.0, 16}, 5), light);
}

void DrawBox(Picture& p, bool set)
{
    p.Fill(Box(3, 3, 29, 29, 5), light);
    p.Fill(Box(5.6, 5.6, 26.4, 26.4, 3), dark);
    if (set)
        p.Fill(Line({{10, 16.5}, {14.5, 21.5}, {22.5, 10.5}}, 4), green);
}

void DrawTarget(Picture& p, Ink color)
{
    p.Fill(Rim(Disc(middle, 9), 2.6), color);
    for (const int turn : {0, 90, 180, 270})
        p.Fill(Turned(Line({{16, 2.5}, {16, 9.5}}, 2.6), turn), color);
    p.Fill(Disc(middle, 2.2), color);
}

void DrawEye(Picture& p, Point centre, double size)
{
    const Shape lens =
        Disc(centre + Point(0, size * 0.75), size * 1.25) & Disc(centre - Point(0, size * 0.75), size * 1.25);
    p.Fill(lens, light);
    p.Fill(Disc(centre, size * 0.42), blue);
    p.Fill(Disc(centre, size * 0.18), dark);
}

void DrawCube(Picture& p, Point at, double size, Ink color)
{
    const Point up(0, -size), left(-size * 0.87, -size / 2), right(size * 0.87, -size / 2), down(0, size);
    const auto shaded = [&](double factor) {
        Ink ink = color;
        ink.r *= factor;
        ink.g *= factor;
        ink.b *= factor;
        return ink;
    };
    p.Fill(Polygon({at, at + right, at + up, at + left}, 0.3), color);
    p.Fill(Polygon({at, at + left, at + left + down, at + down}, 0.3), shaded(0.75));
    p.Fill(Polygon({at, at + right, at + right + down, at + down}, 0.3), shaded(0.55));
}

void DrawLayers(Picture& p, bool markBelow)
{
    p.Fill(Slice(21.5), markBelow ? amber : grey);
    p.Fill(Slice(11.5), markBelow ? light : amber);
}

void DrawMonitor(Picture& p, Ink screen)
{
    p.Fill(Box(13, 22, 19, 28) | Box(9, 26.5, 23, 29, 1.2), grey);
    p.Fill(Box(2, 4, 30, 24, 2.5), light);
    p.Fill(Box(4.5, 6.5, 27.5, 21.5, 1), dark);
    p.Fill(Box(15, 12, 26, 20, 1), screen);
}

void DrawBulb(Picture& p, Ink glass)
{
    p.Fill(Disc({16, 12}, 9) | Polygon({{10, 17}, {22, 17}, {20, 22}, {12, 22}}, 0.5), glass);
    p.Fill(Box(12, 23, 20, 25.2, 1) | Box(13, 26.2, 19, 28.6, 1.1), grey);
    p.Fill(Line({{13, 12.5}, {16, 15}, {19, 12.5}}, 1.6) | Line({{16, 15}, {16, 21}}, 1.6), dark);
}

void DrawPower(Picture& p, Ink color)
{
    p.Fill(Line(Arc({16, 17}, 10, -52, 232), 3.6) | Line({{16, 3.5}, {16, 15}}, 3.6), color);
}

void DrawBust(Picture& p, Ink color)
{
    p.Fill((Ellipse({16, 29}, 13, 11) & Box(0, 0, 32, 29, 0)) | Box(13, 14, 19, 20), color);
    p.Fill(Ellipse({16, 10.5}, 6, 7.5), color);
}

void DrawPhoto(Picture& p)
{
    const Shape inside = Box(4.6, 6.6, 27.4, 25.4, 1);
    p.Fill(Box(2, 4, 30, 28, 2.5), light);
    p.Fill(inside, dark);
    p.Fill(Ellipse({16, 16}, 8.5, 7.5), grey);   // a slice through a head
    p.Fill(Rim(Ellipse({16, 16}, 8.5, 7.5), 1.6), light);
    p.Fill(Line({{16, 10}, {16, 22}}, 1.2), dark);
}

Shape Turning(double from, double to)   // an arrow that runs along a circle
{
    const Points way = Arc({16, 16}, 10, from, to);
    return Arrow(way, 3.4, 1) |
           Polygon({way.back() + (way.back() - way[way.size() - 2]) * 2.4, way.back() + (way.back() - middle) * 0.55,
                    way.back() - (way.back() - middle) * 0.55},
                   0.4);
}

// A grid, pulled at one place.
void DrawPulledGrid(Picture& p)
{
    const auto pulled = [](double x, double y) {
        const double distance = (x - 13) * (x - 13) + (y - 19) * (y - 19);
        return Point(x, y) + Point(7, -7) * std::exp(-distance / 60);
    };
    for (const double line : {4.0, 12.0, 20.0, 28.0}) {
        Points across, down;
        for (int i = 4; i <= 28; ++i) {
            across.push_back(pulled(i, line));
            down.push_back(pulled(line, i));
        }
        p.Fill(Line(across, 1.8) | Line(down, 1.8), light);
    }
    p.Fill(Disc(pulled(13, 19), 3.2), blue);
}

void DrawCross(Picture& p, Ink color, double reach, double width)
{
    p.Fill(Line({{16 - reach, 16 - reach}, {16 + reach, 16 + reach}}, width) |
               Line({{16 + reach, 16 - reach}, {16 - reach, 16 + reach}}, width),
           color);
}

// The frame of the windows: a title bar of 24 rows over a plain body with an edge of 3 pixels.
constexpr Ink body = 0x2B3038, edge = 0x56616F, titleTop = 0x4E5A69, titleBottom = 0x363F4B;

void DrawTitle(Picture& p, const Shape& within)
{
    p.FillFlat(within, body);
    p.FillFade(within & Box(-9, -9, 99, 24), titleTop, titleBottom, 0, 24);
    p.FillFlat(within & Box(-9, 23, 99, 24), 0x1C2026);
}

void DrawTopCorner(Picture& p)
{
    const Shape window = Box(0, 0, 99, 99, 7);
    DrawTitle(p, window);
    p.FillFlat(window - Box(3, 1, 99, 99, 5), edge);
}

void DrawBottomCorner(Picture& p)
{
    p.FillFlat(Box(0, -99, 99, 32, 7), edge);
    p.FillFlat(Box(3, -99, 99, 29, 5), body);
}

// The boxes in the title bar hang from its upper edge.
void DrawTitleButton(Picture& p, Ink face, bool cross)
{
    const double width = p.Width();
    p.FillFlat(Box(0, -9, width, 19.5, 5), 0x15181D);
    p.Fill(Box(1, -9, width - 1, 18.5, 4), face);
    const double x = width / 2, y = 9.3;
    if (cross)
        p.FillFlat(Line({{x - 4, y - 4}, {x + 4, y + 4}}, 2.4) | Line({{x + 4, y - 4}, {x - 4, y + 4}}, 2.4), light);
    else
        p.FillFlat(Line({{x - 5, y + 3}, {x + 5, y + 3}}, 2.4), light);
}

// A groove whose inside is empty: what is drawn before shows through as the slider's filled part.
void DrawGroove(Picture& p, bool upright, double start)
{
    const Shape groove = upright ? Box(4.5, start, 11.5, 99, 3.5) : Box(start, 4.5, 99, 11.5, 3.5);
    p.FillFlat(groove, Ink(0x000000, 0.35));
    p.FillFlat(Rim(groove, 1.2), Ink(0x93A3B5, 0.9));
}

void DrawTriangle(Picture& p, double degrees)
{
    p.Fill(Turned(Polygon({{8, 4.5}, {13, 11}, {3, 11}}, 0.8), degrees, {8, 8}), light);
    p.AddShadow();
}

// Capital letters on a field of 4 x 6, by the strokes of a pen.
void Write(Picture& p, std::string_view text, Point at, double size, Ink color)
{
    static const struct {
        char letter;
        std::vector<Points> strokes;
    } letters[] = {
        {'A', {{{0, 6}, {2, 0}, {4, 6}}, {{0.8, 4}, {3.2, 4}}}},
        {'D', {{{0, 0}, {0, 6}, {2.2, 6}, {4, 4.4}, {4, 1.6}, {2.2, 0}, {0, 0}}}},
        {'E', {{{4, 0}, {0, 0}, {0, 6}, {4, 6}}, {{0, 3}, {3, 3}}}},
        {'G', {{{4, 1.2}, {2.8, 0}, {1.2, 0}, {0, 1.4}, {0, 4.6}, {1.2, 6}, {2.8, 6}, {4, 4.8}, {4, 3.2}, {2.4, 3.2}}}},
        {'I', {{{2, 0}, {2, 6}}}},
        {'L', {{{0.4, 0}, {0.4, 6}, {4, 6}}}},
        {'N', {{{0, 6}, {0, 0}, {4, 6}, {4, 0}}}},
        {'O', {{{1.2, 0}, {2.8, 0}, {4, 1.4}, {4, 4.6}, {2.8, 6}, {1.2, 6}, {0, 4.6}, {0, 1.4}, {1.2, 0}}}},
        {'S',
         {{{4, 1},
           {2.8, 0},
           {1.2, 0},
           {0, 1},
           {0, 2},
           {1.2, 3},
           {2.8, 3},
           {4, 4},
           {4, 5},
           {2.8, 6},
           {1.2, 6},
           {0, 5}}}},
        {'V', {{{0, 0}, {2, 6}, {4, 0}}}},
        {'2', {{{0, 1.2}, {1.2, 0}, {2.8, 0}, {4, 1.2}, {4, 2.2}, {0, 6}, {4, 6}}}},
        {'3', {{{0, 0}, {4, 0}, {2, 2.5}, {3.2, 2.8}, {4, 4}, {3.2, 5.6}, {1.2, 6}, {0, 5.2}}}},
    };
    for (const char letter : text) {
        for (const auto& known : letters)
            if (known.letter == letter)
                for (Points stroke : known.strokes) {
                    for (Point& point : stroke)
                        point = at + point * size;
                    p.FillFlat(Line(stroke, 1.1 * size), color);
                }
        at.x += 6 * size;
    }
}

void DrawTestCard(Picture& p)
{
    constexpr Ink bars[] = {0xE6E6E6, 0xE0D83C, 0x3CCFD6, 0x44C24A, 0xC84BC6, 0xD2403C, 0x3C50D2};
    p.FillFlat(Box(0, 0, 150, 164), 0x101214);
    for (int i = 0; i < 7; ++i)
        p.FillFlat(Box(3 + i * 144 / 7.0, 3, 3 + (i + 1) * 144 / 7.0, 104), bars[i]);
    for (int i = 0; i < 12; ++i)
        p.FillFlat(Box(3 + i * 12, 106, 3 + (i + 1) * 12, 118), Ink(0x010101 * (i * 255 / 11)));
    p.FillFlat(Rim(Disc({75, 56}, 44), 2), 0xFFFFFF);
    p.FillFlat(Box(5, 122, 145, 159, 4), 0x20262E);
    Write(p, "NO SIGNAL", {16, 133}, 2.25, 0xFFFFFF);
}

// Half of the pairs below are a picture and the same picture under the pointer or chosen.
template <void (*draw)(Picture&)>
void Chosen(Picture& p)
{
    draw(p);
    p.Tint(0x62B2FF, 0.55);
}

void Male(Picture& p)
{
    DrawStandingFigure(p, false);
}
void Female(Picture& p)
{
    DrawStandingFigure(p, true);
}
void Brain(Picture& p)
{
    DrawSkeleton(p, 0);
}
void HeadAndNeck(Picture& p)
{
    DrawSkeleton(p, 44);
}
void Chest(Picture& p)
{
    DrawSkeleton(p, 134);
}
void Abdomen(Picture& p)
{
    DrawSkeleton(p, 242);
}
void Pelvis(Picture& p)
{
    DrawSkeleton(p, 317);
}

}

// clang-format off: a row is read as a line
#define ICON(...)                                                                                                      \
    [](Picture& p) {                                                                                                   \
        __VA_ARGS__;                                                                                                   \
        p.AddShadow();                                                                                                 \
    }

const std::vector<PictureRow> pictureTable = {
    // Windows and widgets
    {100, "program", 32, 32, ICON(DrawBust(p, bone))},
    {110, "close", 36, 20, [](Picture& p) { DrawTitleButton(p, 0xB8403F, true); }},
    {111, "close-pressed", 36, 20, [](Picture& p) { DrawTitleButton(p, 0xF0605C, true); }},
    {114, "minimise", 35, 20, [](Picture& p) { DrawTitleButton(p, 0x5A6878, false); }},
    {115, "minimise-pressed", 35, 20, [](Picture& p) { DrawTitleButton(p, 0x86A0BC, false); }},
    {116, "title", 4, 32,
     [](Picture& p) {
         DrawTitle(p, Box(-9, -9, 99, 99));
         p.FillFlat(Box(-9, -9, 99, 1), edge);
     }},
    {117, "top-corner", 32, 32, DrawTopCorner},
    {119, "slider-thumb", 16, 16,
     [](Picture& p) {
         p.FillFlat(Disc({8, 8}, 7), 0x1B2027);
         p.Fill(Disc({8, 8}, 6), light);
         p.Fill(Disc({8, 8}, 2.4), blue);
     }},
    {120, "slider-cap", 18, 16, [](Picture& p) { DrawGroove(p, false, 5); }},
    {121, "slider-cap-upright", 16, 18, [](Picture& p) { DrawGroove(p, true, 5); }},
    {122, "slider-track", 4, 16, [](Picture& p) { DrawGroove(p, false, -99); }},
    {123, "slider-track-upright", 16, 4, [](Picture& p) { DrawGroove(p, true, -99); }},
    {124, "up", 16, 16, [](Picture& p) { DrawTriangle(p, 0); }},
    {125, "down", 16, 16, [](Picture& p) { DrawTriangle(p, 180); }},
    {127, "folded", 16, 16, [](Picture& p) { DrawTriangle(p, 90); }},
    {129, "box-set", 32, 32, ICON(DrawBox(p, true))},
    {131, "box-unset", 32, 32, ICON(DrawBox(p, false))},
    {132, "body", 4, 4, [](Picture& p) { p.FillFlat(Box(-9, -9, 99, 99), body); }},
    {133, "edge", 4, 4, [](Picture& p) { p.FillFlat(Box(-9, -9, 99, 99), edge); }},
    {134, "bottom-corner", 32, 32, DrawBottomCorner},

    // Regions of interest, drawing, tools
    {128, "colour", 32, 32,
     ICON(p.Fill(Box(3, 3, 15, 15, 3), red); p.Fill(Box(17, 3, 29, 15, 3), amber); p.Fill(Box(3, 17, 15, 29, 3), blue);
          p.Fill(Box(17, 17, 29, 29, 3), green))},
    {136, "layers-above", 32, 32, ICON(DrawLayers(p, false))},
    {137, "layers-below", 32, 32, ICON(DrawLayers(p, true))},
    {141, "three-slices", 32, 32, ICON(p.Fill(Slice(24), grey); p.Fill(Slice(16.5), light); p.Fill(Slice(9), amber))},
    {149, "move", 32, 32,
     ICON(for (const int turn
               : {0, 90, 180, 270}) p.Fill(Turned(Arrow({{16, 16}, {16, 2}}, 3, 6), turn), light);
          p.Fill(Disc(middle, 3), blue))},
    {150, "anatomy", 32, 32, ICON(DrawBust(p, bone))},
    {151, "resize-across", 32, 32,
     ICON(for (const int turn
               : {90, 270}) p.Fill(Turned(Arrow({{16, 16}, {16, 2}}, 4.4, 8), turn), light))},
    {152, "resize-along", 32, 32,
     ICON(for (const int turn
               : {0, 180}) p.Fill(Turned(Arrow({{16, 16}, {16, 2}}, 4.4, 8), turn), light))},
    {153, "images", 32, 32, ICON(DrawPhoto(p))},
    {155, "slice-up", 32, 32, ICON(p.Fill(Slice(23), light); p.Fill(Arrow({{16, 22}, {16, 2.5}}, 4.4, 8), blue))},
    {156, "slice-down", 32, 32, ICON(p.Fill(Slice(9), light); p.Fill(Arrow({{16, 10}, {16, 29.5}}, 4.4, 8), blue))},
    {157, "back", 32, 32, ICON(p.Fill(Arrow({{28, 16}, {3, 16}}, 7, 13), blue))},
    {158, "next", 32, 32, ICON(p.Fill(Arrow({{4, 16}, {29, 16}}, 7, 13), blue))},
    {159, "refresh", 32, 32, ICON(p.Fill(Turning(30, -250), blue))},
    {160, "zoom-in", 32, 32, ICON(DrawMagnifier(p, true))},
    {161, "zoom-out", 32, 32, ICON(DrawMagnifier(p, false))},
    {162, "four-views", 32, 32,
     ICON(p.Fill(Box(3, 4, 15, 15, 1.5), light); p.Fill(Box(17, 4, 29, 15, 1.5), light);
          p.Fill(Box(3, 17, 15, 28, 1.5), light); p.Fill(Box(17, 17, 29, 28, 1.5), blue))},
    {163, "automatic", 32, 32,
     ICON(p.Fill(Line({{5, 27}, {19, 13}}, 4), grey); p.Fill(Line({{17, 15}, {20, 12}}, 4), light);
          for (const Point star
               : {Point(24, 8), Point(11, 7), Point(26, 21)}) for (const int turn
                                                                   : {0, 90})
              p.Fill(Turned(Ellipse(star, 1.2, star.x == 24 ? 6 : 4), turn, star), amber))},
    {164, "follow", 32, 32,
     ICON(p.Fill(Rim(Disc(middle, 12), 2.4), light); p.Fill(Disc(middle, 4), blue);
          for (const int turn
               : {45, 135, 225, 315}) p.Fill(Turned(Polygon({{16, 11}, {13.2, 7}, {18.8, 7}}, 0.4), turn), amber))},
    {165, "select", 32, 32, ICON(DrawTarget(p, light))},
    {166, "select-on", 32, 32, ICON(DrawTarget(p, amber))},
    {168, "orientation", 32, 32,
     ICON(p.Fill(Arrow({{14, 18}, {14, 2}}, 3, 6.5), blue); p.Fill(Arrow({{14, 18}, {30, 22}}, 3, 6.5), red);
          p.Fill(Arrow({{14, 18}, {3, 28.5}}, 3, 6.5), green); p.Fill(Disc({14, 18}, 2.8), light))},
    {169, "report", 32, 32,
     ICON(DrawPage(p); for (const double y
                            : {13.0, 17.5, 22.0}) p.Fill(Line({{11, y}, {y > 20 ? 16.0 : 21.0, y}}, 1.8), grey);
          p.Fill(Line({{18, 23.5}, {21.5, 27}, {28, 19}}, 3.4), green))},
    {170, "reset", 32, 32, ICON(p.Fill(Turning(30, -250), light))},
    {171, "eraser", 32, 32,
     ICON(p.Fill(Turned(Box(10, 3, 22, 28, 2.5), 40), light); p.Fill(Turned(Box(10, 17, 22, 28, 2.5), 40), red);
          p.Fill(Line({{16, 29.2}, {29, 29.2}}, 2), grey))},
    {172, "cancel", 32, 32, ICON(DrawCross(p, red, 9, 5.4))},
    {173, "save", 32, 32,
     ICON(p.Fill(Polygon({{4, 4}, {24, 4}, {28, 8}, {28, 28}, {4, 28}}, 1), blue);
          p.Fill(Box(9, 3.5, 22, 12, 1), light); p.Fill(Box(17, 5, 20, 10.5, 0.6), dark);
          p.Fill(Box(8, 16, 24, 28.5, 1), light);
          p.Fill(Line({{11, 20}, {21, 20}}, 1.5) | Line({{11, 24}, {21, 24}}, 1.5), grey))},
    {174, "open", 32, 32,
     ICON(p.Fill(Box(3, 6, 14, 14, 2) | Box(3, 9, 27, 27, 2), 0xC98F2B);
          p.Fill(Polygon({{8, 14}, {30, 14}, {26, 27}, {4, 27}}, 1), amber))},
    {175, "new", 32, 32,
     ICON(DrawPage(p); p.Fill(Disc({23, 23}, 7.4), green);
          p.Fill(Line({{19, 23}, {27, 23}}, 2.4) | Line({{23, 19}, {23, 27}}, 2.4), light))},
    {176, "disc", 32, 32,
     ICON(p.Fill(Disc(middle, 13.5) - Disc(middle, 2.4), light); p.Fill(Rim(Disc(middle, 4.4), 1.4), grey);
          p.Fill(Polygon({middle, {30, 6}, {34, 14}}) & (Disc(middle, 13.5) - Disc(middle, 5)), blue);
          p.Fill(Polygon({middle, {2, 26}, {-2, 18}}) & (Disc(middle, 13.5) - Disc(middle, 5)), amber))},
    {177, "accept", 32, 32, ICON(DrawCheck(p, green))},
    {178, "stop", 32, 32,
     ICON(p.Fill(Polygon({{10.4, 2.5},
                          {21.6, 2.5},
                          {29.5, 10.4},
                          {29.5, 21.6},
                          {21.6, 29.5},
                          {10.4, 29.5},
                          {2.5, 21.6},
                          {2.5, 10.4}},
                         0.5),
                 red);
          DrawCross(p, 0xFFFFFF, 5.4, 4))},
    {179, "message", 32, 32,
     ICON(p.Fill(Box(2, 4, 30, 24, 5) | Polygon({{8, 22}, {16, 22}, {8, 30}}, 0.5), blue);
          p.Fill(Disc({16, 9.2}, 1.9), light); p.Fill(Line({{16, 13.8}, {16, 19.4}}, 3.4), light))},
    {182, "region", 32, 32,
     ICON(p.Fill(Ellipse(middle, 13.5, 10.5), grey); p.Fill(Ellipse({18, 15}, 6.5, 5), amber);
          p.Fill(Rim(Ellipse({18, 15}, 6.5, 5), 1.6), light);
          for (const Point knot
               : {Point(11.5, 15), Point(24.5, 15), Point(18, 10), Point(18, 20)}) p.Fill(Disc(knot, 2), light))},
    {183, "wireframe", 32, 32,
     ICON(for (const double across
               : {12.5, 6.0}) p.Fill(Rim(Ellipse(middle, across, 12.5), 1.7), light);
          p.Fill(Line({{16, 3.5}, {16, 28.5}}, 1.7) | Line({{3.5, 16}, {28.5, 16}}, 1.7) |
                     Line({{5.4, 9.5}, {26.6, 9.5}}, 1.7) | Line({{5.4, 22.5}, {26.6, 22.5}}, 1.7),
                 light))},
    {184, "view-2d", 32, 32,
     ICON(p.Fill(Box(3, 3, 29, 29, 3), light); p.Fill(Box(5.4, 5.4, 26.6, 26.6, 1.5), dark);
          Write(p, "2D", {8.6, 11}, 1.62, blue))},
    {185, "view-3d", 32, 32, ICON(DrawCube(p, {16, 16}, 13.5, light); Write(p, "3D", {10.6, 6.2}, 1.0, dark))},
    {186, "draw", 32, 32,
     ICON(p.Fill(Turned(Box(12.5, 2, 19.5, 7, 1.5), 45), red); p.Fill(Turned(Box(12.5, 6, 19.5, 23), 45), amber);
          p.Fill(Turned(Polygon({{12.5, 23}, {19.5, 23}, {16, 30}}), 45), bone);
          p.Fill(Turned(Polygon({{14.6, 27.2}, {17.4, 27.2}, {16, 30}}), 45), dark);
          p.Fill(Line({{11, 29}, {28, 29}}, 2), light))},
    {187, "drill", 32, 32,
     ICON(p.Fill(Ellipse({19, 19}, 10.5, 9.5), grey); p.Fill(Disc({21, 21}, 3.6), red);
          p.Fill(Arrow({{3, 3}, {19.6, 19.6}}, 3, 7), light))},
    {188, "proximity", 32, 32,
     ICON(for (const double radius
               : {12.5, 8.0}) p.Fill(Rim(Disc(middle, radius), 1.7), grey);
          p.Fill(Disc(middle, 3), light); p.Fill(Line({{16, 16}, {24, 9.5}}, 2), amber);
          p.Fill(Disc({25, 8.6}, 3.4), amber))},
    {189, "deform", 32, 32, ICON(DrawPulledGrid(p))},
    {190, "smudge", 32, 32,
     ICON(
         for (int i = 0; i < 5; ++i) {
             Ink trail = blue;
             trail.a = 0.25 + i * 0.12;
             p.Fill(Disc({7.0 + i * 3.2, 24 - i * 2.6}, 4.6 + i * 0.3), trail);
         } p.Fill(Disc({23.5, 10.5}, 6.5), light);
         p.Fill(Rim(Disc({23.5, 10.5}, 6.5), 1.6), blue))},
    {191, "prone", 32, 32,
     ICON(p.Fill(Line({{2.5, 23}, {29.5, 23}}, 2.4), grey); p.Fill(Disc({6.6, 17.4}, 3.7), bone);
          p.Fill(Line({{13.5, 18}, {20, 18}}, 7) | Line({{20, 19}, {28.5, 20}}, 3.6), bone);
          p.Fill(Arrow(Arc({16, 13}, 8.5, 200, 335), 2.2, 1) | Polygon({{25.6, 12.6}, {20.4, 9.4}, {26.4, 6.6}}, 0.3),
                 blue))},
    {193, "preview", 32, 32, ICON(DrawEye(p, middle, 13))},
    {194, "switch-on", 32, 32, ICON(DrawSwitch(p, true))},
    {195, "switch-off", 32, 32, ICON(DrawSwitch(p, false))},
    {196, "heading-on", 32, 32, ICON(DrawBox(p, true))},
    {197, "heading-off", 32, 32, ICON(DrawBox(p, false))},
    {198, "imprint", 32, 32,
     ICON(p.Fill(Disc({16, 7}, 5) | Polygon({{13.5, 9}, {18.5, 9}, {20, 18}, {12, 18}}, 0.5), amber);
          p.Fill(Box(5, 17.5, 27, 23.5, 2), light); p.Fill(Line({{6, 27.8}, {26, 27.8}}, 2.6), blue))},
    {205, "mouse-wheel", 32, 32,
     ICON(p.Fill(Box(8, 3, 24, 29, 8), light);
          p.Fill(Line({{8.5, 14}, {23.5, 14}}, 1.4) | Line({{16, 3.5}, {16, 14}}, 1.4), grey);
          p.Fill(Box(13.8, 6.5, 18.2, 13.5, 2.2), blue))},

    // Choosing sex and body area
    {200, "male", 187, 440, Male},
    {201, "male-chosen", 187, 440, Chosen<Male>},
    {202, "female", 187, 440, Female},
    {203, "female-chosen", 187, 440, Chosen<Female>},
    {210, "brain", 216, 44, Brain},
    {211, "brain-chosen", 216, 44, Chosen<Brain>},
    {212, "head-and-neck", 216, 90, HeadAndNeck},
    {213, "head-and-neck-chosen", 216, 90, Chosen<HeadAndNeck>},
    {214, "chest", 216, 108, Chest},
    {215, "chest-chosen", 216, 108, Chosen<Chest>},
    {216, "abdomen", 216, 75, Abdomen},
    {217, "abdomen-chosen", 216, 75, Chosen<Abdomen>},
    {218, "pelvis", 216, 116, Pelvis},
    {219, "pelvis-chosen", 216, 116, Chosen<Pelvis>},

    // The main toolbar
    {220, "reference-brain", 32, 32,
     ICON(p.Fill(Ellipse({16, 14.5}, 13, 10.5) | Ellipse({21, 23}, 5, 4), 0xF0A5A0);
          for (const double x
               : {8.0, 13.5, 19.0, 24.5})
              p.Fill(Line({{x, 8}, {x + 1.8, 12}, {x - 0.6, 16}, {x + 1.4, 20}}, 1.3), 0xB06560))},
    {225, "home", 32, 32,
     ICON(p.Fill(Box(7, 14, 25, 28, 1), light); p.Fill(Box(13, 19, 19, 28.2, 0.5), dark);
          p.Fill(Line({{3.6, 16}, {16, 4.6}, {28.4, 16}}, 3.8), blue))},
    {230, "overlay", 32, 32, ICON(DrawMonitor(p, grey))},
    {231, "overlay-on", 32, 32, ICON(DrawMonitor(p, amber))},
    {235, "expert", 32, 32, ICON(DrawBulb(p, light))},
    {236, "expert-on", 32, 32, ICON(DrawBulb(p, amber))},
    {240, "import", 32, 32,
     ICON(p.Fill(Line({{4, 18}, {4, 27.5}, {28, 27.5}, {28, 18}}, 3.6), light);
          p.Fill(Arrow({{16, 2.5}, {16, 22.5}}, 5, 9.5), blue))},
    {245, "volumes", 32, 32,
     ICON(DrawCube(p, {16, 9}, 7, blue); DrawCube(p, {9, 20.8}, 7, light); DrawCube(p, {23, 20.8}, 7, light))},
    {250, "navigate", 32, 32,
     ICON(p.Fill(Rim(Disc(middle, 12.6), 2.4), light);
          p.Fill(Turned(Polygon({{16, 5.5}, {19.6, 16}, {12.4, 16}}, 0.3), 35), red);
          p.Fill(Turned(Polygon({{16, 26.5}, {19.6, 16}, {12.4, 16}}, 0.3), 35), light))},
    {255, "snapshot", 32, 32,
     ICON(p.Fill(Box(2.5, 9, 29.5, 27, 3) | Polygon({{11, 9}, {12.8, 5.5}, {19.2, 5.5}, {21, 9}}, 0.8), light);
          p.Fill(Disc({16, 17.6}, 7), dark); p.Fill(Disc({16, 17.6}, 4.8), blue);
          p.Fill(Disc({25.8, 12.6}, 1.4), red))},
    {260, "status", 32, 32,
     ICON(for (int i = 0; i < 4; ++i)
              p.Fill(Box(3.5 + i * 6.6, 22 - i * 5.6, 8.7 + i * 6.6, 28, 1), i == 3 ? grey : green))},
    {265, "quit", 32, 32, ICON(DrawPower(p, light))},
    {266, "quit-pressed", 32, 32, ICON(DrawPower(p, red))},
    {270, "rotate", 32, 32, ICON(p.Fill(Turning(200, 330), light); p.Fill(Turning(20, 150), blue))},
    {276, "rendering", 32, 32, ICON(for (int i = 0; i < 14; ++i) {
         Ink ball = blue;
         ball.r += i * 0.045;
         ball.g += i * 0.022;
         p.FillFlat(Disc({16 - i * 0.36, 16 - i * 0.42}, 13 - i * 0.9), ball);
     })},
    {277, "presenter", 32, 32,
     ICON(p.Fill(Line({{16, 21}, {10, 29}}, 2.2) | Line({{16, 21}, {22, 29}}, 2.2), grey);
          p.Fill(Box(3, 5, 29, 22, 1.5), light); p.Fill(Line({{2.5, 4.6}, {29.5, 4.6}}, 3), grey);
          p.Fill(Polygon({{13, 9}, {21, 13.6}, {13, 18.2}}, 0.6), blue))},
    {284, "headset", 32, 32,
     ICON(p.Fill(Line({{3, 13}, {8, 6.5}, {24, 6.5}, {29, 13}}, 2.6), grey);
          p.Fill((Box(2.5, 10, 29.5, 25.5, 4.5)) - Disc({16, 27}, 4), light); p.Fill(Disc({9.8, 17}, 4), blue);
          p.Fill(Disc({22.2, 17}, 4), blue))},

    // The buttons in the headset, which are seen larger
    {142, "peel", 128, 128, ICON(DrawPeeledHead(p))},
    {143, "coronal", 128, 128, ICON(DrawHeadFromFront(p))},
    {144, "sagittal", 128, 128, ICON(DrawHeadFromSide(p))},
    {145, "axial", 128, 128, ICON(DrawHeadCutAcross(p))},
    {285, "gaze", 128, 128, ICON(DrawEye(p, {64, 64}, 56))},
    {287, "controllers", 128, 128, ICON(DrawControllers(p))},
    {288, "trackers", 128, 128, ICON(DrawTracker(p))},

    // Small ones, on scans
    {280, "small-preview", 16, 16, ICON(DrawEye(p, {8, 8}, 6.6))},
    {281, "small-import", 16, 16,
     ICON(p.Fill(Line({{2.6, 9.5}, {2.6, 13.6}, {13.4, 13.6}, {13.4, 9.5}}, 2), light);
          p.Fill(Arrow({{8, 1.2}, {8, 11.2}}, 2.6, 5), blue))},

    {300, "no-signal", 150, 164, DrawTestCard},
};
// clang-format on

}
