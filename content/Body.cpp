#include "Body.h"

#include <algorithm>

namespace osmara::content {

Solid BothSides(const Solid& left)
{
    return Join({left, Mirrored(left)});
}

void AddPair(std::vector<Part>& parts, const char* structure, const Solid& left, const Tissue& tissue, bool exclusive)
{
    parts.push_back({structure, Side::Left, left, tissue, exclusive});
    parts.push_back({structure, Side::Right, Mirrored(left), tissue, exclusive});
}

// The surface of trunk, neck and legs, without the head.
static Solid TrunkSurface(Sex sex)
{
    // Height, half of the width and depth, the y of the centre (y grows to the back), and the roundness.
    std::vector<Ring> rings = {
        {-60, 176, 100, 8, 2.4}, {0, 180, 108, 8, 2.5},   {80, 182, 112, 8, 2.5},  {150, 170, 108, 4, 2.5},
        {220, 152, 102, 0, 2.4}, {300, 153, 104, 0, 2.4}, {380, 159, 109, 0, 2.4}, {460, 165, 111, 2, 2.4},
        {520, 172, 106, 6, 2.4}, {560, 177, 92, 12, 2.3}, {585, 164, 78, 16, 2.2}, {604, 112, 66, 18, 2.1},
        {622, 74, 60, 16, 2},    {645, 61, 58, 14, 2},    {690, 60, 60, 14, 2},    {722, 58, 60, 14, 2},
    };
    if (sex == Sex::Female)
        for (Ring& ring : rings) {
            const bool isHip = ring.z < 170, isWaist = !isHip && ring.z < 400;
            if (isHip)
                ring.halfWidth += 6;
            if (isWaist)
                ring.halfWidth -= 5;
        }
    const Solid cleft = Ellipsoid({0, 128, 48}, {7, 34, 66});   // between the buttocks
    return Without(Barrel(rings), cleft, 14);
}

// All lengths are in millimetres: x grows to the left, y to the back and z upwards.
static Solid HeadSurface()
{
    const Solid nose = Tube({{{0, -82, 742}, 7}, {{0, -97, 720}, 8.5}, {{0, -95, 711}, 10}});
    const Solid head = Join({Ellipsoid({0, 12, 776}, {77, 97, 74}), Ellipsoid({0, -20, 714}, {62, 64, 60}),
                             Ellipsoid({0, -30, 733}, {65, 57, 36}), Ellipsoid({0, 14, 726}, {71, 78, 42}),
                             Ellipsoid({0, -50, 664}, {34, 30, 18}), Ellipsoid({0, -24, 686}, {57, 46, 32}),
                             Ellipsoid({0, -60, 690}, {30, 25, 18}), nose},
                            14);
    constexpr double skinMm = 5;   // covers all bones
    return Join({head, Offset(HeadBones(), skinMm)}, 8);
}

// The skin: everything else lies inside. Ears, eyelids and lips are added last, because the smooth transitions between
// the large shapes would blur them.
Solid BodySurface(Sex sex)
{
    const Solid smooth = Join({TrunkSurface(sex), HeadSurface()}, 16);
    const Solid ear = Without(Ellipsoid({74, 16, 728}, {6, 15, 28}, AxesAlong({0.2, 0.15, 1})),
                              Ellipsoid({83, 13, 729}, {7, 8, 15}), 2);
    const Solid eyelid = Ellipsoid({32, -65, 742}, {15, 15, 13});
    const Solid lips = Join({Tube({{{19, -77, 688}, 2.5}, {{8, -84, 692}, 4}, {{0, -85, 691}, 4}}),
                             Tube({{{19, -77, 687}, 2.5}, {{8, -83, 683}, 4}, {{0, -85, 682}, 4.5}})});
    return Join({smooth, BothSides(Join({ear, eyelid, lips}))}, 5);
}

// The room for the organs of chest, belly and pelvis.
static Solid BodyCavity()
{
    const Solid belly = Barrel({{6, 10, 20, 6, 2},
                                {28, 34, 44, 4, 2},
                                {55, 47, 54, 4, 2},
                                {90, 61, 60, 6, 2.1},
                                {125, 88, 70, -2, 2.2},
                                {155, 108, 72, -12, 2.3},
                                {220, 120, 71, -11, 2.3},
                                {300, 124, 76, -6, 2.3},
                                {360, 127, 80, -2, 2.3},
                                {420, 128, 82, 0, 2.3}});
    const Solid chest = Common(Offset(RibCage(), -5), HalfSpace({0, 0, 330}, {0, 0, -1}));
    return Join({belly, chest}, 10);
}

// A thin shell around all that is below the diaphragm, inside the rib cage.
static Solid Diaphragm()
{
    const Solid shell = Without(Offset(Domes(), 1.5), Offset(Domes(), -1.5));
    return Common(Common(shell, Offset(RibCage(), -4)), HalfSpace({0, 0, 345}, {0, 0, -1}));
}

// The muscles that have a name. `fatMm` is the thickness of the fat between the skin and the muscles.
static void DescribeMuscles(std::vector<Part>& parts, const Solid& skin, double fatMm)
{
    using tissues::muscle;
    // The part of `where` that is between two depths below the skin.
    const auto layer = [&](double fromMm, double toMm, const Solid& where) {
        return Common(Without(Offset(skin, -fromMm), Offset(skin, -toMm)), where, 6);
    };
    AddPair(parts, "Psoas muscle",
            Tube({{{31, 24, 305}, 8},
                  {{42, 22, 245}, 16},
                  {{54, 12, 185}, 20},
                  {{70, -14, 122}, 18},
                  {{84, -32, 84}, 13},
                  {{98, -6, 36}, 8}}),
            muscle);
    AddPair(parts, "Erector spinae",
            Stretched(Tube({{{25, 76, 138}, 12},
                            {{29, 73, 200}, 18},
                            {{31, 70, 260}, 20},
                            {{30, 73, 320}, 18},
                            {{27, 82, 385}, 14},
                            {{24, 86, 440}, 12},
                            {{22, 86, 500}, 11},
                            {{20, 79, 550}, 10},
                            {{18, 66, 600}, 9}}),
                      {31, 74, 300}, {1.15, 0.95, 1}),
            muscle);
    AddPair(parts, "Rectus abdominis", layer(fatMm + 3, fatMm + 12, Ellipsoid({32, -100, 240}, {28, 40, 175})), muscle);
    AddPair(parts, "Gluteus maximus",
            Common(Ellipsoid({72, 84, 82}, {66, 34, 72}, AxesAlong({0.35, -0.2, 1})), Offset(skin, -fatMm * 2)),
            muscle);
    // The chest muscle narrows from the breastbone and the clavicle towards the arm.
    const Solid fan = Common(Common(HalfSpace({7, 0, 0}, {-1, 0, 0}), HalfSpace({10, 0, 552}, {-0.1, 0, 1}), 10),
                             HalfSpace({10, 0, 432}, {0.62, 0, -0.78}), 24);
    AddPair(parts, "Pectoralis major",
            layer(fatMm, fatMm + 11, Common(fan, Ellipsoid({60, -80, 500}, {76, 84, 90}), 6)), muscle);
}

// What surrounds the organs. The parts become larger and larger, because earlier parts cover later ones: at the end,
// all that is left between the cavity and the fat is muscle, and then all that is left inside the skin is fat.
std::vector<Part> DescribeWall(Sex sex)
{
    const Solid skin = BodySurface(sex);
    const double fatMm = sex == Sex::Male ? 11 : 15;
    const Solid otherMuscles = Without(Offset(skin, -fatMm), BodyCavity(), 4);

    std::vector<Part> parts;
    DescribeMuscles(parts, skin, fatMm);
    parts.push_back({nullptr, Side::Middle, Diaphragm(), {.density = 62}});
    parts.push_back(
        {nullptr, Side::Middle, otherMuscles, {.density = 62, .rimDensity = 25, .rimMm = 0.8, .bellyMm = 46}});
    parts.push_back({"Body outline", Side::Middle, skin, {.density = -100, .rimDensity = 30, .rimMm = 2}, mayOverlap});
    return parts;
}

// The order matters, because earlier parts cover later ones. The wall comes last: it fills all that is left.
std::vector<Part> DescribeBody(Sex sex)
{
    std::vector<Part> body;
    for (auto parts :
         {DescribeSpine(), DescribeHead(), DescribeChest(), DescribePelvis(sex), DescribeAbdomen(), DescribeWall(sex)})
        std::ranges::move(parts, std::back_inserter(body));
    return body;
}

}
