#include "gl/GLScopes.h"
#include "gl/textures/GLTexture.h"
#include "volume/Histogram.h"

#include <GL/glew.h>

namespace osmara {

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
        // Each channel is drawn in one component of the colour, and the last channel in all of them.
        const bool isLast = channel == channels - 1;
        const auto isDrawnIn = [&](int component) { return channel == component || isLast; };
        constexpr int red = 0, green = 1, blue = 2;
        constexpr bool drawAlpha = true;
        glColorMask(isDrawnIn(red), isDrawnIn(green), isDrawnIn(blue), drawAlpha);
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
