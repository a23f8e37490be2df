#include "foundation/Color.h"
#include "foundation/DateTime.h"

#include <gtest/gtest.h>

using namespace osmara;

TEST(Color, IsWrittenAndReadAsHex)
{
    const struct {
        const char* text;
        Color color;
    } cases[] = {
        {"FF8000", {255, 128, 0}}, {"00FF0080", {0, 255, 0, 128}},    {"FFFF", {0, 0, 0, 0}},
        {"", {0, 0, 0, 0}},        {"123456789A", {18, 52, 86, 120}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Color(String(c.text)), c.color) << c.text;
    EXPECT_EQ(ToHex(Color::Orange), "FF8000FF");
    EXPECT_EQ(Color(), Color::White);
    EXPECT_EQ(ScaleColor(Color::White, 0.5), Color(127, 127, 127));
    EXPECT_FLOAT_EQ(ColorToVec4(Color::LightBlue).r, 128 / 255.f);
}

TEST(DateTime, FormatsInUtc)
{
    EXPECT_EQ(DateTime().Format("%Y-%m-%d %H:%M:%S"), "1970-01-01 00:00:00");
    EXPECT_EQ(DateTime(1e9).Format(std::string(63, 'x').c_str()).size(), 63u);
    EXPECT_EQ(DateTime(1e9).Format(std::string(64, 'x').c_str()), "");
    EXPECT_GT(DateTime(5) - DateTime(2), DateTime(2));
}
