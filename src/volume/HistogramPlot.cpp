#include "gl/GLScopes.h"
#include "gl/textures/GLTexture.h"
#include "volume/Histogram.h"

#include <GL/glew.h>

namespace osmara {

// Restricts drawing to the component of the colour that stands for this channel: red, green or blue. The last channel
// is drawn in all of them, so that a single channel gets its whole colour.
static void SelectColourOfChannel(int channel, int channels)
{
    const bool isLast = channel == channels - 1;
    const bool drawRed = channel == 0 || isLast, drawGreen = channel == 1 || isLast, drawBlue = channel == 2 || isLast;
    constexpr bool drawAlpha = true;
    glColorMask(drawRed, drawGreen, drawBlue, drawAlpha);
}

// Each bar has the colour that `colors`, a texture with one row, has at its position.
void HistogramPlot::DrawBars(GLTexture& colors) const
{
    if (bins->empty() || channels == 0)
        return;
    const PushedAttributes savedState(GL_COLOR_BUFFER_BIT | GL_TEXTURE_BIT);
    const Texturing2D texturing;
    constexpr unsigned textureUnit = 0;
    colors.Bind(textureUnit);
    const float count = static_cast<float>(bins->size());
    for (int channel = 0; channel < channels; ++channel) {
        SelectColourOfChannel(channel, channels);
        glBegin(GL_LINES);
        for (size_t i = 0; i < bins->size(); ++i) {
            const float x = i / count, height = (*bins)[i][channel];
            glTexCoord2f(x, 0.5f);
            glVertex2f(x, 0);
            glVertex2f(x, height);
        }
        glEnd();
    }
    UnbindTextureUnit(textureUnit);
}

// Draws one curve for each channel, all in the current colour.
void HistogramPlot::DrawCurves() const
{
    if (bins->empty() || channels == 0)
        return;
    const float count = static_cast<float>(bins->size());
    for (int channel = 0; channel < channels; ++channel) {
        glBegin(GL_LINE_STRIP);
        for (size_t i = 0; i < bins->size(); ++i)
            glVertex2f(i / count, (*bins)[i][channel]);
        glEnd();
    }
}

}
