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

static void DrawLine(unsigned mode, const Color& color, const std::vector<glm::vec2>& points)
{
    SetGuiColor(color);
    glBegin(mode);
    for (const glm::vec2& point : points)
        glVertex2f(point.x, point.y);
    glEnd();
}

void WindowHistogram::Draw()
{
    GLAttribScope clip;
    BeginScissor(clip, shared_from_this());
    SetGuiColor(Color::PaleBlue);
    FillBox(0, 0, width, height);
    const auto scan = GetScan();
    if (!scan)
        return;

    const PushedAttributes attributes(GL_TEXTURE_BIT | GL_LINE_BIT);
    const PushedMatrix matrix;
    glTranslated(0, height, 0);
    glScaled(width, -height, 1);
    DrawPlot(*scan);

    const auto presets = scan->GetSortedPresets();
    const float lower = std::clamp(scan->GetLower(), 0.0f, 1.0f), upper = std::clamp(scan->GetUpper(), 0.0f, 1.0f),
                threshold = scan->threshold;
    glLineWidth(2);
    if (presets.size() < 2)
        DrawLine(GL_LINE_STRIP, Color::Green, {{lower, 1}, {lower, 0}, {upper, 1}, {upper, 0}});
    DrawLine(GL_LINES, Color::Orange, {{threshold, 0}, {threshold, 1}});
    DrawPresets(presets);
}

void WindowHistogram::DrawPlot(BasicVolumeTexture& scan) const
{
    if (scan.histogram.empty())
        return;
    const size_t columns = std::max<size_t>(std::lround(width * GetGuiScaleX()), 1);
    const Histogram::Bins bins = Histogram::HighestOfColumns(scan.histogram, columns);
    const HistogramPlot plot{&bins, scan.GetChannelCount()};
    glLineWidth(float(columns) / bins.size());
    SetGuiColor(Color::Black);
    plot.DrawCurves();
    SetGuiColor(Color::White);
    plot.DrawBars(scan.TransferTexture());
}

void WindowHistogram::DrawPresets(const UseTransferFunction::Presets& presets) const
{
    std::vector<glm::vec2> points;
    for (const Preset& preset : presets)
        points.emplace_back(float(preset->Location), float(preset->Alpha));
    glLineWidth(1);
    DrawLine(GL_LINE_STRIP, Color::Black, points);

    const Preset hovered = hoveredPreset.Get();
    const glm::vec2 x(3.f / width, 0), y(0, 3.f / height);
    glLineWidth(1.25f);
    for (size_t i = 0; i < points.size(); ++i)
        DrawLine(GL_LINE_LOOP, presets[i] == hovered ? DefaultHoverBorderColor : Color::Black,
                 {points[i] - x - y, points[i] + x - y, points[i] + x + y, points[i] - x + y});
}

}
