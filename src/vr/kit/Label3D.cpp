#include "vr/kit/Label3D.h"

#include "gl/GLScopes.h"
#include "gl/text/Font.h"

#include <GL/glew.h>
#include <glm/gtc/type_ptr.hpp>

namespace osmara {

Color ToColor(const glm::vec4& colour)
{
    const glm::ivec4 bytes = colour * 255.0f;
    return {bytes.r, bytes.g, bytes.b, bytes.a};
}

glm::vec2 Label3D::GetTextSize() const
{
    return font ? glm::vec2(font->GetTextWidth(text), font->GetLineHeight()) * MetresPerPoint / scale : glm::vec2(0);
}

// Draws the text in the middle of the panel.
void Label3D::DrawSelf(const glm::mat4& world)
{
    if (!font)
        return;
    // The font draws in pixels, downwards from the origin. So y is mirrored, and the text moved up by half a line.
    const PushedMatrix savedMatrix;
    const float pixelMetres = MetresPerPoint / scale;
    const float halfLine = float(font->GetLineHeight()) / 2;
    glMultMatrixf(glm::value_ptr(world));
    glScalef(pixelMetres, -pixelMetres, 1);
    glTranslatef(0, -halfLine, ContentOffset);

    const PushedAttributes savedDepthMask(GL_DEPTH_BUFFER_BIT);
    glDepthMask(GL_FALSE);   // neighbouring letters overlap, and must not hide each other
    font->DrawTextCentered(ToColor(textColour), 0, 0, text);
}

}
