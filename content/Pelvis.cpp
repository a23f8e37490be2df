#include "Body.h"

namespace osmara::content {

// The hip bone. Its wing is a piece of a bowl. Below the wing, three struts meet around the socket, in which the head
// of the femur turns.
static Solid HipBone(const Solid& femurHead)
{
    const Solid bowl = Ellipsoid({18, -38, 172}, {100, 106, 128});
    const Solid wing = Common(Without(Offset(bowl, 4), Offset(bowl, -4)), Ellipsoid({78, 14, 140}, {66, 84, 68}), 4);
    const Solid frame = Join({wing, Ellipsoid({86, 2, 76}, {27, 27, 27}), Ellipsoid({44, 54, 142}, {12, 16, 22}),
                              Tube({{{74, -18, 78}, 9}, {{42, -44, 70}, 7}, {{9, -54, 60}, 8}}),
                              Tube({{{8, -54, 50}, 8}, {{32, -30, 22}, 6}, {{54, 8, 4}, 7}}),
                              Tube({{{82, 18, 56}, 13}, {{72, 28, 30}, 12}, {{56, 22, 6}, 13}})},
                             10);
    constexpr double jointGapMm = 2.5;
    return Without(frame, Offset(femurHead, jointGapMm), 2);
}

// All lengths are in millimetres: x grows to the left, y to the back and z upwards.
static void DescribePelvicBones(std::vector<Part>& parts)
{
    const Solid femurHead = Ellipsoid({88, -2, 66}, {23, 23, 23});
    const Solid femur = Join({femurHead, Tube({{{92, 0, 64}, 14}, {{112, 5, 54}, 13}, {{132, 10, 46}, 15}}),
                              Ellipsoid({136, 14, 54}, {15, 17, 19}),
                              Tube({{{130, 10, 40}, 16}, {{127, 6, 5}, 15}, {{124, 4, -45}, 14}})},
                             8);
    const Solid sacrum = Join(
        {Ellipsoid({0, 42, 143}, {28, 17, 14}), Ellipsoid({0, 55, 119}, {23, 13, 14}),
         Ellipsoid({0, 64, 97}, {19, 10, 13}), Ellipsoid({0, 69, 77}, {15, 8, 12}), Ellipsoid({0, 68, 59}, {11, 6, 10}),
         Ellipsoid({0, 61, 44}, {6, 5, 8}), BothSides(Ellipsoid({31, 50, 136}, {20, 17, 19})),
         BothSides(Ellipsoid({24, 60, 112}, {16, 12, 18})), Tube({{0, 64, 142}, {0, 78, 112}, {0, 80, 88}}, 4.5)},
        9);
    const Solid pubicSymphysis = Ellipsoid({0, -54, 56}, {6, 8, 17});   // between both hip bones
    AddPair(parts, "Femur", femur, tissues::bone);
    parts.push_back({"Sacrum", Side::Middle, sacrum, tissues::bone});
    AddPair(parts, "Hip bone", HipBone(femurHead), tissues::bone);
    parts.push_back({nullptr, Side::Middle, pubicSymphysis, tissues::cartilage});
}

std::vector<Part> DescribePelvis(Sex sex)
{
    using namespace tissues;
    std::vector<Part> parts;
    DescribePelvicBones(parts);
    AddPair(parts, "Iliac artery",
            Tube({{{2, -5, 208}, 6.5},
                  {{24, 0, 178}, 6},
                  {{48, 6, 146}, 6},
                  {{66, -24, 108}, 5.5},
                  {{76, -50, 72}, 5.5},
                  {{84, -54, 20}, 5},
                  {{88, -48, -40}, 5}}),
            artery);
    AddPair(parts, "Iliac vein",
            Tube({{{15, 3, 206}, 7.5},
                  {{32, 12, 172}, 7},
                  {{49, 18, 140}, 7},
                  {{58, -14, 106}, 6.5},
                  {{65, -46, 70}, 6.5},
                  {{73, -48, 20}, 6},
                  {{78, -42, -40}, 6}}),
            vein);

    const Tissue organ = {.density = 88, .rimDensity = 60, .rimMm = 1, .mottle = 12};
    if (sex == Sex::Male) {
        parts.push_back({"Prostate", Side::Middle, Ellipsoid({0, -14, 38}, {22, 15, 17}), organ});
        AddPair(parts, "Seminal vesicle", Ellipsoid({18, 8, 58}, {16, 5, 7}, AxesAlong({-0.35, 0, 1})),
                {.density = 55});
        parts.push_back({"Urinary bladder",
                         Side::Middle,
                         Join({Ellipsoid({0, -22, 78}, {37, 30, 27}), Ellipsoid({0, -18, 62}, {20, 18, 14})}, 12),
                         {.density = 9, .rimDensity = 65, .rimMm = 3}});
    } else {
        parts.push_back({"Urinary bladder",
                         Side::Middle,
                         Join({Ellipsoid({0, -30, 64}, {34, 22, 22}), Ellipsoid({0, -24, 52}, {18, 15, 14})}, 12),
                         {.density = 9, .rimDensity = 65, .rimMm = 3}});
        parts.push_back({nullptr,
                         Side::Middle,
                         Ellipsoid({0, -8, 102}, {13, 4, 19}, AxesAlong({0, -0.75, 1})),
                         {.density = 55},
                         mayOverlap});
        parts.push_back({"Uterus",
                         Side::Middle,
                         Join({Ellipsoid({0, -8, 102}, {26, 19, 31}, AxesAlong({0, -0.75, 1})),
                               Tube({{{0, 4, 84}, 13}, {{0, 13, 64}, 12}})},
                              10),
                         {.density = 118, .rimDensity = 90, .rimMm = 1.5}});
        AddPair(parts, "Ovary", Ellipsoid({43, 8, 106}, {9, 10, 15}), {.density = 50, .rimDensity = 90, .rimMm = 2});
        parts.push_back(
            {"Vagina",
             Side::Middle,
             Stretched(Tube({{{0, 14, 60}, 6}, {{0, 8, 36}, 6}, {{0, -2, 8}, 6}}), {0, 8, 36}, {1.9, 0.9, 1}),
             {.density = 70}});
    }
    parts.push_back({"Rectum",
                     Side::Middle,
                     Tube({{{0, 40, 118}, 15},
                           {{3, 42, 100}, 17},
                           {{0, 44, 78}, 19},
                           {{0, 40, 54}, 17},
                           {{0, 30, 34}, 12},
                           {{0, 34, 8}, 9}}),
                     {.density = -20, .rimDensity = 70, .rimMm = 3.5, .gasFrontY = 28, .mottle = 140}});
    return parts;
}

}
