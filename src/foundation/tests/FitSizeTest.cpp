#include "foundation/FitSize.h"

#include <gtest/gtest.h>

namespace osmara {

TEST(FitSize, FillsTheBoxAndKeepsTheShape)
{
    const struct {
        glm::dvec2 size, box, expected;
    } cases[] = {{{200, 100}, {100, 100}, {100, 50}},
                 {{100, 200}, {100, 100}, {50, 100}},
                 {{20, 10}, {100, 50}, {100, 50}},
                 {{0, 100}, {80, 60}, {80, 60}},
                 {{100, 0}, {80, 60}, {80, 60}}};
    for (const auto& c : cases)
        EXPECT_EQ(FitSize(c.size, c.box), c.expected) << c.size.x << " x " << c.size.y;
}

}
