#include "gl/view/OpaqueSurfaces.h"

#include "gl/GLScopes.h"
#include "gl/UnitQuad.h"
#include "gl/shaders/ShaderManager.h"
#include "gl/textures/FrameBufferObject.h"
#include "gl/view/SavedAttributes.h"
#include "gl/view/ViewSettings.h"

#include <GL/glew.h>
#include <glm/gtc/matrix_access.hpp>
#include <glm/gtc/type_ptr.hpp>

namespace osmara {

// Makes a new texture for each size, because the storage of a texture can't be changed.
void OpaqueSurfaces::CreateDepthTexture(int newWidth, int newHeight)
{
    width = newWidth;
    height = newHeight;
    constexpr int textureCount = 1, levels = 1;
    unsigned name = 0;
    glCreateTextures(GL_TEXTURE_2D, textureCount, &name);
    glTextureStorage2D(name, levels, GL_DEPTH_COMPONENT32F, width, height);
    depth.Reset(name);
    framebuffer.Create();
}

// Draws the colours into the target's layer, and the depth into our own texture. Returns false, and draws nothing, if
// the driver can't combine the two.
bool OpaqueSurfaces::DrawSurfaces(Shader& program, const FrameBufferObject& target, int layer,
                                  const std::function<void()>& scene)
{
    const SavedAttributes savedAttributes(target.Framebuffer());
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    constexpr int level = 0;
    glFramebufferTexture(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, target.ColorTexture(layer), level);
    glFramebufferTexture(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, depth, level);
    if (glCheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE)
        return false;

    glDisable(GL_BLEND);
    glEnable(GL_DEPTH_TEST);
    glDepthMask(true);
    glDepthFunc(GL_LESS);
    glClearDepth(1);
    glClear(GL_DEPTH_BUFFER_BIT);
    program.Enable();
    glColor4ub(255, 255, 255, 255);
    scene();
    return true;
}

// Converts OpenGL's depth to the scaled depth, which grows evenly with the distance from the eye (see DepthScale), and
// writes it into the bound framebuffer. `projection` is the matrix with which the surfaces were drawn.
void OpaqueSurfaces::WriteScaledDepth(Shader& program, const glm::dmat4& projection) const
{
    // OpenGL has divided the depth by w. The shader multiplies this row by a pixel's normalised device coordinates,
    // which gives 1 / w, and so can undo the division.
    const glm::vec4 inverseW(glm::row(glm::inverse(projection), 3));

    const PushedAttributes savedAttributes(GL_ALL_ATTRIB_BITS);
    glColorMask(false, false, false, false);
    glEnable(GL_DEPTH_TEST);   // otherwise no depth is written
    glDepthMask(true);
    glDepthFunc(GL_ALWAYS);
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, depth);
    program.Enable();
    glUniform4fv(program.GetUniformLocation("InverseW"), 1, glm::value_ptr(inverseW));
    glUniform1f(program.GetUniformLocation("DepthScale"), DepthScale);
    DrawUnitQuad();
}

// Returns false, and draws nothing, if the driver lacks a required feature.
bool OpaqueSurfaces::Render(const FrameBufferObject& target, int layer, const std::function<void()>& scene)
{
    const auto surfaces = FindLinkedShader("Opaque Surfaces"), scaleDepth = FindLinkedShader("Opaque Scale Depth");
    if (!surfaces || !scaleDepth)
        return false;
    if (width != target.Width() || height != target.Height())
        CreateDepthTexture(target.Width(), target.Height());
    if (!DrawSurfaces(*surfaces, target, layer, scene))
        return false;
    glm::dmat4 projection;
    glGetDoublev(GL_PROJECTION_MATRIX, glm::value_ptr(projection));
    WriteScaledDepth(*scaleDepth, projection);
    return true;
}

}
