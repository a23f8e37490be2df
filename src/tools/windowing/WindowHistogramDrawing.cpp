// Draws the histogram and its lines. The plot is the unit square, with y upwards.

#include "tools/windowing/WindowHistogram.h"

#include "gl/GLScopes.h"
#include "gui/ControlClip.h"
#include "gui/Drawing.h"
#include "gui/WindowGeometry.h"
#include "volume/BasicVolumeTexture.h"
#include "volume/Histogram.h"

#include <GL/glew.h>

#include <algorithm>

namespace osmara {

// `mode` is an OpenGL mode that draws lines, such as GL_LINE_STRIP.
static void DrawLine(unsigned mode, const Color& color, const std::vector<glm::vec2>& points)
{
    SetGuiColor(color);
    glBegin(mode);
    for (const glm::vec2& point : points)
        glVertex2f(point.x, point.y);
    glEnd();
}

// Draws a vertical line at each bound of the value window, and between them the ramp from the lower one to the upper
// one.
static void DrawValueWindow(const BasicVolumeTexture& scan)
{
    const float lower = std::clamp(scan.GetLower(), 0.0f, 1.0f), upper = std::clamp(scan.GetUpper(), 0.0f, 1.0f);
    DrawLine(GL_LINE_STRIP, Color::Green, {{lower, 1}, {lower, 0}, {upper, 1}, {upper, 0}});
}

void WindowHistogram::Draw()
{
    GLAttribScope scissorBox;
    BeginScissor(scissorBox, shared_from_this());
    SetGuiColor(Color::PaleBlue);
    FillBox(0, 0, width, height);
    const auto scan = GetEditedScan();
    if (!scan)
        return;

    // Scales the plot, whose corners are (0, 0) and (1, 1), to the whole control. Its y axis points upwards.
    const PushedAttributes savedAttributes(GL_TEXTURE_BIT | GL_LINE_BIT);   // the functions below change these
    const PushedMatrix savedMatrix;
    glTranslated(0, height, 0);
    glScaled(width, -height, 1);
    DrawHistogram(*scan);

    const auto presets = scan->GetSortedPresets();
    const bool isValueWindowUsed = presets.size() < 2;   // otherwise it has no effect
    glLineWidth(2);
    if (isValueWindowUsed)
        DrawValueWindow(*scan);
    const float threshold = scan->threshold;
    DrawLine(GL_LINES, Color::Orange, {{threshold, 0}, {threshold, 1}});
    DrawPresets(presets);
}

// Draws the histogram in the colours that the scan's values have in the views. Changes the line width, which Draw
// restores.
void WindowHistogram::DrawHistogram(BasicVolumeTexture& scan) const
{
    if (scan.histogram.empty())
        return;
    const size_t pixelColumns = std::max<size_t>(std::lround(width * GetGuiScaleX()), 1);
    const Histogram::Bins bins = Histogram::HighestOfColumns(scan.histogram, pixelColumns);
    const HistogramPlot plot{&bins, scan.GetChannelCount()};
    const float pixelsPerBar = float(pixelColumns) / bins.size();
    glLineWidth(pixelsPerBar);   // leaves no gaps between the bars
    SetGuiColor(Color::Black);
    plot.DrawCurves();
    SetGuiColor(Color::White);
    plot.DrawBars(scan.TransferTexture());
}

void WindowHistogram::DrawSquare(const glm::vec2& centre, const Color& color) const
{
    constexpr float halfSideInPixels = 3;
    const glm::vec2 right(halfSideInPixels / width, 0), up(0, halfSideInPixels / height);
    DrawLine(GL_LINE_LOOP, color, {centre - right - up, centre + right - up, centre + right + up, centre - right + up});
}

// Draws the points of the transfer function as small squares, and the line that connects them. `sorted` contains them
// from left to right. Changes the line width, which Draw restores.
void WindowHistogram::DrawPresets(const UseTransferFunction::Presets& sorted) const
{
    std::vector<glm::vec2> points;
    for (const Preset& preset : sorted)
        points.emplace_back(float(preset->Location), float(preset->Alpha));
    glLineWidth(1);
    DrawLine(GL_LINE_STRIP, Color::Black, points);

    const Preset hovered = hoveredPreset.Get();
    glLineWidth(1.25f);
    for (size_t i = 0; i < points.size(); ++i)
        DrawSquare(points[i], sorted[i] == hovered ? DefaultHoverBorderColor : Color::Black);
}

}
