#include "Room.h"

namespace osmara {

using namespace ink;

namespace {

Shape Front()
{
    return Ellipse({64, 56}, 37, 47) | Box(47, 90, 81, 120, 4) | Ellipse({27, 62}, 6, 12) | Ellipse({101, 62}, 6, 12);
}

Shape Side()
{
    return Ellipse({68, 50}, 46, 40) | Box(60, 70, 96, 120, 4) |
           Polygon({{26, 48}, {14, 74}, {26, 77}, {30, 102}, {44, 104}, {70, 92}, {60, 50}}, 2);
}

void DrawCut(Picture& p)
{
    p.Fill(Line({{64, 5}, {64, 123}}, 6), blue);
}

}

void DrawHeadFromFront(Picture& p)
{
    p.Fill(Front(), bone);
    p.Fill(Ellipse({48, 58}, 7, 4.5) | Ellipse({80, 58}, 7, 4.5) | Line({{53, 84}, {75, 84}}, 4), dark);
    DrawCut(p);
}

void DrawHeadFromSide(Picture& p)
{
    p.Fill(Side(), bone);
    p.Fill(Ellipse({37, 56}, 5.5, 4.5) | Line({{29, 88}, {40, 88}}, 4), dark);
    DrawCut(p);
}

void DrawHeadCutAcross(Picture& p)
{
    p.Fill(Front() & Box(0, 54, 128, 128), bone);
    p.Fill(Line({{53, 88}, {75, 88}}, 4), dark);
    p.Fill(Ellipse({64, 52}, 58, 20), blue);
    p.Fill(Ellipse({64, 52}, 37, 12), light);
    p.Fill(Ellipse({64, 36}, 34, 30) & Box(0, 0, 128, 26), bone);
}

void DrawPeeledHead(Picture& p)
{
    p.Fill(Side(), bone);
    p.Fill(Ellipse({37, 62}, 5, 4), dark);
    p.Fill(Ellipse({72, 44}, 36, 28), blue);
    p.Fill(Ellipse({72, 44}, 29, 21), 0xF0A5A0);
    for (const double x : {56.0, 67.0, 78.0, 89.0})
        p.Fill(Line({{x, 32}, {x + 3, 40}, {x - 1, 48}, {x + 2, 56}}, 3), 0xB06560);
}

void DrawControllers(Picture& p)
{
    const struct {
        double x;
        Ink pad;
    } hands[] = {{36, green}, {92, red}};
    for (const auto& [x, pad] : hands) {
        p.Fill(Line({{x, 8}, {x, 40}}, 4), pad);
        p.Fill(Disc({x, 56}, 21) | Line({{x, 60}, {x, 108}}, 24), light);
        p.Fill(Disc({x, 56}, 12), pad);
    }
}

void DrawTracker(Picture& p)
{
    p.Fill(Disc({64, 70}, 36), light);
    for (const int turn : {0, 120, 240}) {
        p.Fill(Turned(Polygon({{46, 48}, {56, 18}, {72, 18}, {82, 48}}, 4), turn, {64, 70}), light);
        p.Fill(Turned(Disc({64, 28}, 5), turn, {64, 70}), dark);
    }
    p.Fill(Disc({64, 70}, 15), blue);
}

}
