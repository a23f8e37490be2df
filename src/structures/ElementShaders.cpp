#include "structures/ElementShaders.h"

#include "foundation/Log.h"
#include "gl/shaders/CurrentProgram.h"
#include "gl/shaders/ShaderManager.h"
#include "gl/view/ViewSettings.h"

#include <GL/glew.h>
#include <glm/gtc/type_ptr.hpp>

namespace osmara {

namespace {

constexpr float OutlineThickness = 0.25f;

// Some programs, such as the headset's, don't belong to a Shader.
int LocationOf(const char* uniform)
{
    return CurrentShader ? CurrentShader->GetUniformLocation(uniform) : glGetUniformLocation(CurrentProgram, uniform);
}

void Set(const char* uniform, bool value)
{
    glUniform1i(LocationOf(uniform), value);
}

void Set(const char* uniform, float value)
{
    glUniform1f(LocationOf(uniform), value);
}

void Set(const char* uniform, const glm::vec3& value)
{
    glUniform3fv(LocationOf(uniform), 1, glm::value_ptr(value));
}

void Set(const char* uniform, const glm::vec4& value)
{
    glUniform4fv(LocationOf(uniform), 1, glm::value_ptr(value));
}

void Set(const char* uniform, const glm::mat4& value)
{
    glUniformMatrix4fv(LocationOf(uniform), 1, GL_FALSE, glm::value_ptr(value));
}

// Sends the grid by which the shader deforms a mesh; without one, the shader draws the mesh as it is. The grid's
// texture stays bound to unit 0.
void SendDisplacement(const DisplacementGrid& grid, const glm::dvec3& templateSizeMm)
{
    Set("ShouldDisplace", bool(grid));
    Set("VolumeSize", glm::vec3(templateSizeMm));
    if (!grid)
        return;
    constexpr int textureUnit = 0;
    glUniform1i(LocationOf("Displacement"), textureUnit);
    glActiveTexture(GL_TEXTURE0 + textureUnit);
    glBindTexture(grid.is2D ? GL_TEXTURE_2D : GL_TEXTURE_3D, grid.texture);
}

}

void SetElementShaderState(const ElementShaderState& state)
{
    CurrentElementShaderState = state;
    if (CurrentShader)
        SetElementUniforms(true, true, true);
}

// Sends the flags of one structure to the shader in use, together with what the view has set for all structures in
// CurrentElementShaderState. Does nothing with the fixed pipeline. `highlight` shows the structure on both sides,
// whatever the other flags. A shader needs to declare only those uniforms that it uses.
void SetElementUniforms(bool highlight, bool showLeft, bool showRight)
{
    const bool hasShader = CurrentShader || CurrentProgram;
    if (!hasShader)
        return;
    Set("Highlight", highlight);
    Set("ShowLeftSide", showLeft);
    Set("ShowRightSide", showRight);

    const ElementShaderState& state = CurrentElementShaderState;
    Set("Position", glm::vec4(state.cutPlane.point));
    Set("Normal", glm::vec4(state.cutPlane.normal));
    Set("Alignment", glm::mat4(state.alignmentMatrix));
    Set("Opacity", state.opacity);
    Set("LeftOpacity", state.leftOpacity);
    Set("RightOpacity", state.rightOpacity);
    Set("MidlinePlane", glm::vec4(state.midline));
    Set("DepthScale", DepthScale);
    Set("OutlineThickness", OutlineThickness);
    SendDisplacement(state.displacementGrid, state.volumeSize);
}

// Takes the programs from the shader library. Called in every frame, but only does this once, as soon as the library
// exists. A program that the library doesn't contain stays null, and what needs it is not drawn.
void MakeElementShaders()
{
    static bool isDone = false;
    if (!GlobalShaderManager || isDone)
        return;
    Log("Make Shaders");
    const std::pair<std::shared_ptr<Shader>&, const char*> programs[] = {
        {ElementShaders.lighted, "Solid Lighted"},
        {ElementShaders.crossSection, "Solid Cross Section"},
        {ElementShaders.crossSectionLines, "Solid Cross Section Lines"},
        {ElementShaders.precutOutline, "Solid Cross Section Outline Stencil"},
        {ElementShaders.insideMask, "Solid Cross Section Inside"},
        {ElementShaders.fill, "Solid Cross Section Final"},
    };
    for (const auto& [program, name] : programs)
        program = GlobalShaderManager->GetShader(name);
    isDone = true;
    Log("Shader Update Success");
}

}
