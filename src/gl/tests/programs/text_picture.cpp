#include "gl/GLScopes.h"
#include "gl/tests/host/OffscreenGL.h"
#include "gl/text/Font.h"
#include "gl/textures/ScreenTarget.h"

#include <GL/glew.h>

#include <cstdio>

using namespace osmara;

// Draws samples of text, pictures and clips into a file, to be checked by eye:   text_picture FILE.png [SCALE]
int main(int argc, char** argv)
{
    if (argc < 2) {
        std::fputs("text_picture FILE.png [SCALE]\n", stderr);
        return 2;
    }
    const double scale = argc > 2 ? std::atof(argv[2]) : 1;
    StartOffscreenGL();
    LoadOffscreenFonts();
    const OffscreenScreen screen(int(620 * scale), int(420 * scale));
    screen.Clear(Color(51, 51, 51));
    glScaled(scale, scale, 1);
    glEnable(GL_BLEND);
    glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
    CaretVisible = true;

    const String text = "Organ\tMean dose\tVolume\nFemur g\xe4uche \xe9t\xe9\t12.5 Gy\t310 ml\nThe quick brown fox "
                        "jumps over the lazy dog, "
                        "\xc5ngstr\xf6m and \xd1u\xf1oa, 0123456789.";
    double y = 10;
    for (const auto& font : {GuiFont, SmallFont, FixedFont}) {
        const std::vector<String> lines = font->WrapText(text, 400);
        font->DrawLines(Color::White, 10, y, lines);
        y += (lines.size() + 1) * font->GetLineHeight();
    }
    GuiFont->DrawTextWithSelection(Color::White, 10, y, "a selection with its caret", 2, 11, Color::LightBlue, true);
    GuiFont->DrawTextHighlighted(Color::White, 10, y + 24, "the highlighted Liver of a search", "liver", Color::Yellow);
    GuiFont->DrawTextWithBackground(Color::Black, 10, y + 48, "on a background", Color::LightGreen);

    GetResourceTexture(173)->Draw(450, 10, 32, 32);
    GetResourceTexture(173)->Draw(490, 10, 32, 32, 128);
    GetResourceTexture(200)->Draw(440, 60, 93, 220);

    const PushedMatrix matrix;
    glTranslated(450, 300, 0);
    GLAttribScope outer;
    outer.BeginStencilClip(120, 80);
    glColor4ub(90, 30, 30, 255);
    glRecti(-50, -50, 500, 500);
    {
        const PushedMatrix inside;
        glTranslated(40, 30, 0);
        GLAttribScope inner;
        inner.BeginStencilClip(120, 30);
        glColor4ub(30, 90, 30, 255);
        glRecti(-50, -50, 500, 500);
        GuiFont->DrawText(Color::White, -20, 5, "clipped on all sides");
    }
    GuiFont->DrawText(Color::White, 5, 60, "clipped at the right");
    return screen.Save(argv[1]) ? 0 : 1;
}
