#include "Body.h"

#include "Relief.h"

#include <cmath>
#include <numbers>

namespace osmara {

void DrawStandingFigure(Picture& picture, bool female)
{
    constexpr Ink skin = 0xA9C3DC, hair = 0x5F7B9A;
    const double middle = picture.Width() / 2.0;
    const double shoulder = female ? 36 : 43, chest = female ? 28 : 35, waist = female ? 23 : 29,
                 hip = female ? 34 : 32;
    const double arm = female ? 0.82 : 1, leg = female ? 0.96 : 1;
    Relief body(picture.Width(), picture.Height());
    const auto at = [&](double x, double y, double z = 0) { return glm::dvec3(middle + x, y, z); };

    body.Limb({{at(0, 31), {19, 22, 21}}, {at(0, 43, 2), {15, 18, 18}}}, skin);
    body.Limb({{at(0, 56), 11 * arm}, {at(0, 84), 12 * arm}}, skin);
    if (female)
        body.Limb({{at(0, 28, -3), {22, 23, 20}}, {at(0, 46, -9), {24, 20, 14}}}, hair);
    body.Limb({{at(0, 22, -2), {20, 16, 20}}, {at(0, 19, 6), {16, 11, 15}}}, hair);

    body.Limb({{at(0, 90), {shoulder * 0.75, 10, 13}},
               {at(0, 102), {shoulder * 0.95, 12, 19}},
               {at(0, 118), {chest * 1.1, 12, 22}},
               {at(0, 140), {chest, 12, 21}},
               {at(0, 166), {waist, 12, 18}},
               {at(0, 192), {hip, 12, 20}},
               {at(0, 212), {hip * 1.08, 12, 21}},
               {at(0, 224), {hip, 12, 18}}},
              skin);
    body.MirrorAt(middle);
    if (female)
        body.Ball(at(13, 125, 11), {13, 13, 13}, skin);
    else
        body.Limb({{at(8, 108, 4), {12, 12, 17}}, {at(24, 107, 2), {12, 13, 17}}}, skin);
    body.Limb({{at(4, 74, -3), 9 * arm}, {at(shoulder * 0.5, 87, -3), 10 * arm}, {at(shoulder - 2, 97), 12 * arm}},
              skin);
    body.Limb({{at(shoulder, 100), 13.5 * arm},
               {at(shoulder + 7, 130), 11.5 * arm},
               {at(shoulder + 12, 163), 9 * arm},
               {at(shoulder + 16, 184), 9.5 * arm},
               {at(shoulder + 22, 222, 5), 6 * arm}},
              skin);
    body.Limb({{at(shoulder + 23, 225, 6), {6 * arm, 6, 5}},
               {at(shoulder + 25, 237, 8), {8 * arm, 7, 5}},
               {at(shoulder + 24, 254, 9), {5 * arm, 5, 4}}},
              skin);
    body.Limb({{at(shoulder + 18, 231, 10), 3 * arm}, {at(shoulder + 15, 244, 12), 2.8 * arm}}, skin);   // thumb
    body.Limb({{at(hip * 0.53, 214), 19 * leg},
               {at(20, 256), 18.5 * leg},
               {at(21, 304), 13 * leg},
               {at(22, 318, 2), 12.4 * leg},
               {at(24, 346), 13.4 * leg},
               {at(23, 380), 9 * leg},
               {at(23, 408), 7.4 * leg}},
              skin);
    body.Limb({{at(23, 414, 2), 8 * leg}, {at(27, 423, 14), {9, 8, 12}}}, skin);
    body.Render(picture, 3);
}

static void DrawRibs(Relief& body, double middle)
{
    for (int i = 0; i < 12; ++i) {
        const double width = 34 + 27 * std::sin((i + 1.5) / 12.5 * std::numbers::pi * 0.62);
        const double start = 141 + i * 10.2, fall = 14 + i * 2.6;
        const double reach = i < 7    ? 0.94
                             : i < 10 ? 0.9 - (i - 7) * 0.05
                                      : 0.62 - (i - 10) * 0.12;   // the last two end at the side
        std::vector<Relief::Knot> knots;
        constexpr int steps = 22;
        for (int step = 0; step <= steps; ++step) {
            const double along = reach * step / steps, angle = along * std::numbers::pi;
            const double rise =
                along > 0.75 && i > 2 ? (along - 0.75) * (along - 0.75) * (140 + i * 55) : 0;   // the cartilage climbs
            knots.push_back(
                {{middle + 5 + width * std::sin(angle),
                  start + fall * std::sin(along * std::numbers::pi / 2) * 1.5 - rise, -34 * std::cos(angle)},
                 2.5});
        }
        body.Limb(knots, ink::bone);
    }
}

void DrawSkeleton(Picture& picture, int firstRow)
{
    constexpr Ink bone = ink::bone, brain = 0xF0A5A0, hole = 0x4A3F38;
    constexpr double middle = 108;
    Relief body(picture.Width(), 440);
    const auto at = [&](double x, double y, double z = 0) { return glm::dvec3(middle + x, y, z); };

    // The brain with its furrows, in an open skull.
    body.MirrorAt(middle);
    for (int ring = 0; ring < 6; ++ring) {   // each half is wound of strands
        const double across = 29 - ring * 5.1, down = 33 - ring * 5.4;
        std::vector<Relief::Knot> knots;
        for (int step = 0; step <= 26; ++step) {
            const double angle = (step / 26.0 - 0.5) * std::numbers::pi * 1.02,
                         wave = 1.7 * std::sin(step * 1.9 + ring * 2.1);
            const double x = 2.6 + std::max((across + wave) * std::cos(angle) - 2.6, 0.0),
                         y = 41 + (down + wave) * std::sin(angle);
            knots.push_back(
                {at(x, y, 26 * std::sqrt(std::max(1 - x * x / 1000 - (y - 41) * (y - 41) / 1300, 0.0))), 2.9});
        }
        body.Limb(knots, brain);
    }
    body.EndMirror();
    body.Ball(at(0, 41, -2), {32, 36.5, 27}, 0xD98D86);

    // Face and jaw.
    for (int i = 0; i <= 20; ++i) {   // the skull's edge below the brain
        const double angle = std::numbers::pi * i / 20;
        body.Ball(at(31 * std::cos(angle), 46 - 3 * std::sin(angle), 24 * std::sin(angle)), {4, 6, 4}, bone);
    }
    body.Ball(at(0, 60, 6), {22, 20, 20}, bone);
    body.MirrorAt(middle);
    body.Ball(at(11.5, 56, 22), {7.5, 6.5, 6}, hole);
    body.Limb({{at(4, 49, 26), 3}, {at(18, 50, 22), 3}, {at(22, 58, 16), 3.2}, {at(12, 65, 24), 3.2}}, bone);
    body.Limb({{at(27, 58, 2), 3.4}, {at(25, 76, 4), 3.6}, {at(13, 90, 18), 4}, {at(0, 93, 22), 4.4}}, bone);
    body.Ball(at(2, 66, 27), {2.4, 4.5, 3}, hole);
    for (int tooth = 0; tooth < 5; ++tooth)
        for (const double y : {77.0, 82.5})
            body.Ball(at(1.7 + tooth * 3.3, y, 26 - tooth * tooth * 0.5), {1.6, 2.5, 2}, 0xFFFBF0);
    body.EndMirror();

    // The spine: 7, 12 and 5 vertebrae, then the sacrum.
    double y = 94;
    for (int i = 0; i < 24; ++i) {
        const double height = i < 7    ? 6.2
                              : i < 19 ? 9.4
                                       : 12.6,
                     width = i < 7    ? 7.5
                             : i < 19 ? 7.5 + (i - 7) * 0.25
                                      : 12;
        body.Ball(at(0, y + height / 2, i < 7 ? -2 : -18), {width, height * 0.46, 9}, bone);
        body.MirrorAt(middle);
        body.Limb(
            {{at(width * 0.6, y + height / 2, -20), 2.2}, {at(width + (i < 7 ? 4 : 7), y + height / 2 - 1, -24), 1.9}},
            bone);
        body.EndMirror();
        y += height;
    }
    for (int i = 0; i < 6; ++i)
        body.Ball(at(0, y + 4 + i * 7, -14 - i), {17 - i * 2.7, 4.2, 7}, bone);

    body.MirrorAt(middle);
    DrawRibs(body, middle);
    body.Limb({{at(0, 146, 33), 6}, {at(0, 158, 36), 4.5}, {at(0, 196, 38), 5.5}, {at(0, 208, 37), 2.5}},
              bone);   // breastbone
    body.Limb({{at(6, 142, 34), 4}, {at(30, 138, 30), 3}, {at(56, 131, 14), 3}, {at(78, 136, 4), 3.6}},
              bone);   // collarbone
    for (const glm::dvec2 place :
         {glm::dvec2(64, 150), glm::dvec2(62, 164), glm::dvec2(59, 178), glm::dvec2(56, 190)})   // shoulder blade
        body.Ball(at(place.x, place.y, -30), {17 - (place.y - 150) * 0.25, 12, 4}, bone);
    body.Limb({{at(84, 145), 9}, {at(87, 156), 6}, {at(90, 200), 4.8}, {at(92, 246), 5.5}, {at(92, 254), 7.5}},
              bone);   // arm
    body.Limb({{at(95, 262), 4.6}, {at(98, 310), 3.4}, {at(98, 352), 4.6}}, bone);
    body.Limb({{at(89, 260, -3), 4.6}, {at(90, 310, -3), 3}, {at(91, 352, -3), 3.4}}, bone);
    for (int finger = 0; finger < 4; ++finger)
        body.Limb({{at(89 + finger * 3.9, 360), 2.2},
                   {at(88 + finger * 4.6, 380), 2},
                   {at(88 + finger * 4.6, 402 - std::abs(finger - 1.6) * 5), 1.7}},
                  bone);

    // Pelvis and thigh.
    for (int i = 0; i <= 12; ++i) {
        const double along = i / 12.0;
        body.Ball(at(20 + 34 * along, 338 - 14 * std::sin(along * 2.6) + 18 * along * along, -16 + 26 * along),
                  {7, 13 + 6 * std::sin(along * 3.1), 5}, bone);
    }
    body.Limb({{at(16, 330, -12), 4},
               {at(34, 318, -8), 4},
               {at(52, 326, 6), 4.2},
               {at(58, 344, 16), 4.4},
               {at(50, 360, 14), 6},
               {at(44, 374, 8), 9}},
              bone);
    body.Limb({{at(42, 374, 10), 7},
               {at(26, 383, 20), 4},
               {at(6, 388, 26), 5},
               {at(9, 396, 24), 4.5},
               {at(24, 408, 8), 4.8},
               {at(34, 398, 2), 6.5},
               {at(42, 380, 4), 8}},
              bone);
    body.Ball(at(52, 372, 10), {10, 10, 10}, bone);
    body.Limb({{at(54, 374, 8), 6}, {at(68, 386, 4), 6.5}}, bone);
    body.Limb({{at(71, 378, 2), 7}, {at(69, 396, 4), 7.5}, {at(64, 440, 6), 6}}, bone);
    body.EndMirror();

    Picture whole(picture.Width(), 440);
    body.Render(whole, 0.4);
    for (int row = 0; row < picture.Height(); ++row)
        for (int x = 0; x < picture.Width(); ++x)
            picture.At(x, row) = whole.At(x, firstRow + row);
}

}
