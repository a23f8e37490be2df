#include "Body.h"

namespace osmara::content {

static Solid Cerebellum()
{
    return Join({BothSides(Ellipsoid({20, 52, 737}, {25, 26, 18})), Ellipsoid({0, 52, 737}, {9, 23, 17})}, 5);
}

static Solid BrainStem()
{
    return Join({Tube({{{0, 22, 756}, 12}, {{0, 22, 738}, 15}, {{0, 27, 718}, 11}, {{0, 31, 704}, 7}}),
                 Ellipsoid({0, 15, 738}, {16, 12, 13})},
                6);
}

// All lengths are in millimetres: x grows to the left, y to the back and z upwards. Cerebellum and brain stem need room
// below the hemispheres.
static Solid Cerebrum()
{
    const Solid hemispheres =
        Join({Ellipsoid({0, 12, 776}, {66, 83, 60}), BothSides(Ellipsoid({42, -4, 742}, {20, 40, 18}))}, 18);
    const Solid roomBelow =
        Join({Ellipsoid({0, 54, 728}, {52, 42, 31}), Tube({{{0, 26, 752}, 17}, {{0, 26, 700}, 18}})}, 8);
    return Without(hemispheres, roomBelow, 6);
}

// Cuts the brain's folds into its surface. Otherwise they would only be visible in the grey picture. `folds` are the
// sheets of water between them.
static Solid Folded(const Solid& brain, const Sheets& folds)
{
    constexpr double cutMm = 3.5;         // how deep the folds are
    constexpr double nearSurfaceMm = 8;   // further away, the folds needn't be computed
    return {brain.box, [=](const glm::dvec3& place) {
                const double distance = brain(place);
                if (std::abs(distance) >= nearSurfaceMm)
                    return distance;
                const double inFold = glm::smoothstep(0.8, 0.0, folds.DistanceFrom(place));   // 1 in the middle of one
                return distance + cutMm * inFold;
            }};
}

static Solid SkullCavity()
{
    return Join({Offset(Cerebrum(), 2), Offset(Cerebellum(), 3), Offset(BrainStem(), 4)}, 14);
}

// A row of teeth at height z. `wider` moves it outwards, in millimetres.
static Solid ToothRow(double z, double wider, double radius)
{
    return BothSides(
        Tube({{25 + wider, -38, z}, {22 + wider, -54, z}, {13 + wider / 2, -67 - wider / 2, z}, {0, -72 - wider, z}},
             radius));
}

// In millimetres: x grows to the left, y to the back and z upwards.
static Solid Jaw()
{
    // Two tubes each, one above or behind the other, because the bone is a high and flat band.
    const auto body = [](double z, double radius) {
        return Tube({{{43, -10, z + 4}, radius},
                     {{35, -38, z + 1}, radius},
                     {{18, -62, z}, radius},
                     {{0, -70, z}, radius + 0.5}});
    };
    const auto branch = [](double y) {
        return Tube({{{46, y + 3, 712}, 3.6}, {{45, y, 694}, 3.8}, {{43, y - 4, 674}, 4.2}});
    };
    const Solid joint = Tube({{46, 1, 708}, {47, 3, 720}}, 4);
    return BothSides(Join({body(664, 5), body(672, 4.5), branch(-2), branch(-11), joint}, 6));
}

// In millimetres: x grows to the left, y to the back and z upwards.
static Solid FaceBones()
{
    const Solid cheek =
        Join({Tube({{{56, 8, 726}, 4.5}, {{60, -16, 727}, 3.6}, {{53, -44, 725}, 5.5}, {{37, -58, 721}, 8}}),
              Tube({{{53, -46, 728}, 4.5}, {{52, -52, 746}, 4}, {{36, -70, 763}, 4.5}, {{0, -75, 760}, 5.5}}),
              Tube({{{3, -75, 756}, 5}, {{3, -82, 742}, 3.2}}),                           // bridge of the nose
              Tube({{{7, -75, 754}, 4.5}, {{15, -68, 734}, 4.5}, {{20, -62, 716}, 6}}),   // beside the nose
              Ellipsoid({52, 26, 714}, {10, 13, 16})},                                    // behind the ear
             4);
    const Solid palate = Join({Ellipsoid({0, -44, 712}, {37, 30, 18}), ToothRow(701, 0, 6.5)}, 8);
    const Solid skullBase = Ellipsoid({0, -6, 722}, {30, 24, 9});
    return Join({palate, BothSides(cheek), skullBase}, 6);
}

Solid HeadBones()
{
    return Join({Offset(SkullCavity(), 6.5), FaceBones(), Jaw()}, 5);
}

std::vector<Part> DescribeHead()
{
    using namespace tissues;
    std::vector<Part> parts;

    // Eyes and what surrounds them
    AddPair(parts, nullptr, Ellipsoid({32, -73.5, 742}, {4.5, 2.2, 4.5}), {.density = 110}, mayOverlap);   // lens
    AddPair(parts, "Eyeball", Ellipsoid({32, -65, 742}, {12, 12, 12}), {.density = 12, .rimDensity = 60, .rimMm = 1.5});
    AddPair(parts, "Optic nerve", Tube({{31, -53, 742}, {20, -32, 744}, {5, -16, 748}}, 2.8), {.density = 45});
    AddPair(parts, nullptr,
            Join({Ellipsoid({32, -62, 741}, {17, 17, 15}), Tube({{{31, -56, 742}, 14}, {{18, -30, 744}, 5}})}, 6), fat);

    // Cavities filled with air
    AddPair(parts, "Maxillary sinus", Ellipsoid({27, -50, 714}, {12, 16, 15}),
            {.density = -1000, .rimDensity = 50, .rimMm = 1.2});
    AddPair(parts, nullptr, Ellipsoid({9, -75, 766}, {8, 3.5, 9}), air);                    // frontal sinus
    parts.push_back({nullptr, Side::Middle, Ellipsoid({0, -16, 720}, {12, 11, 6}), air});   // sphenoid sinus
    const Solid nose = Join({Ellipsoid({0, -54, 717}, {11, 34, 17}), Tube({{0, -84, 710}, {0, -90, 708}}, 5)}, 5);
    parts.push_back({nullptr,
                     Side::Middle,
                     Common(Ellipsoid({0, -52, 717}, {1.3, 40, 24}), nose),
                     {.density = 150},
                     mayOverlap});   // septum
    parts.push_back({"Nasal cavity", Side::Middle, nose, {.density = -1000, .rimDensity = 70, .rimMm = 1.8}});
    parts.push_back({"Pharynx",
                     Side::Middle,
                     Tube({{{0, -18, 716}, 9}, {{0, -8, 692}, 9}, {{0, -6, 664}, 9}, {{0, -2, 640}, 8}}),
                     {.density = -1000, .rimDensity = 60, .rimMm = 2.5}});
    parts.push_back(
        {"Larynx",
         Side::Middle,
         Stretched(Tube({{{0, -24, 650}, 14}, {{0, -22, 634}, 15}, {{0, -17, 617}, 11}}), {0, -22, 634}, {1, 1.1, 1}),
         {.density = -1000, .rimDensity = 140, .rimMm = 6}});

    // Teeth, lower jaw and hyoid bone
    parts.push_back({"Teeth", Side::Middle, Join({ToothRow(691, 0, 3.6), ToothRow(682, -1, 3.4)}), {.density = 1500}});
    parts.push_back({"Mandible", Side::Middle, Jaw(), thinBone});
    parts.push_back(
        {"Hyoid bone", Side::Middle, BothSides(Tube({{19, -12, 655}, {13, -28, 653}, {0, -36, 652}}, 2.8)), thinBone});

    // Inside the skull
    const Solid ventricles =
        BothSides(Join({Tube({{{10, -30, 782}, 7}, {{11, 0, 790}, 5.5}, {{15, 34, 784}, 7}, {{26, 48, 768}, 5.5}}),
                        Ellipsoid({0, 8, 766}, {2.5, 14, 9})},
                       3));
    const Solid gap = Without(Ellipsoid({0, 12, 800}, {1.6, 90, 50}),
                              Ellipsoid({0, 8, 772}, {20, 42, 20}));   // between the hemispheres
    const Solid cerebrum = Cerebrum(), cerebellum = Cerebellum(), stem = BrainStem();
    parts.push_back({"Brain stem", Side::Middle, stem, {.density = 40}});
    parts.push_back({"Cerebellum",
                     Side::Middle,
                     cerebellum,
                     {.density = 46,
                      .rimDensity = 20,
                      .rimMm = 1,
                      .mottle = 12,
                      .sheets = {.density = 12, .windingMm = {3, 6, 1.6}, .strength = 0.5}}});
    parts.push_back({nullptr, Side::Middle, Join({ventricles, Common(gap, cerebrum)}), {.density = 5}, mayOverlap});
    const Sheets folds = {4, {4.2, 4.2, 4.2}, 1, 19};
    parts.push_back({"Brain", Side::Middle, Folded(cerebrum, folds), {.density = 38, .mottle = 12, .sheets = folds}});
    parts.push_back({nullptr, Side::Middle, SkullCavity(), {.density = 8}});

    parts.push_back({"Skull",
                     Side::Middle,
                     Join({Offset(SkullCavity(), 6.5), FaceBones()}, 5),
                     {.density = 280, .rimDensity = 900, .rimMm = 2}});

    // Neck and throat
    parts.push_back({"Tongue",
                     Side::Middle,
                     Join({Ellipsoid({0, -38, 684}, {21, 31, 15}), Ellipsoid({0, -22, 668}, {16, 16, 16})}, 10),
                     {.density = 60, .sheets = {.density = -30, .windingMm = {5, 5, 5}, .strength = 0.4}}});
    parts.push_back(
        {"Thyroid gland",
         Side::Middle,
         BothSides(Join({Ellipsoid({18, -12, 614}, {8.5, 10, 22}), Tube({{14, -22, 606}, {0, -26, 604}}, 4)}, 4)),
         {.density = 190}});
    AddPair(parts, "Carotid artery",
            Tube({{{10, -10, 548}, 5.5},
                  {{20, -8, 580}, 5},
                  {{25, -6, 620}, 4.5},
                  {{27, -2, 655}, 5},
                  {{28, 6, 690}, 4},
                  {{26, 8, 714}, 4}}),
            artery);
    AddPair(parts, "Internal jugular vein",
            Tube({{{31, -14, 572}, 7}, {{36, -4, 620}, 7}, {{36, 6, 660}, 6.5}, {{34, 16, 706}, 5.5}}), vein);
    AddPair(parts, "Submandibular gland", Ellipsoid({33, -28, 658}, {9, 15, 11}), gland);
    AddPair(parts, "Masseter", Ellipsoid({52, -18, 696}, {6.5, 16, 25}, AxesAlong({0.1, -0.2, 1})), muscle);
    AddPair(parts, "Parotid gland", Ellipsoid({52, 8, 702}, {9, 15, 21}), {.density = 15, .mottle = 30});
    AddPair(parts, "Sternocleidomastoid",
            Tube({{{14, -42, 568}, 6}, {{32, -24, 604}, 9}, {{46, 2, 650}, 9.5}, {{51, 24, 704}, 6.5}}), muscle);
    return parts;
}

}
