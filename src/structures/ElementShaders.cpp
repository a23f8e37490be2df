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

}

void SetElementShaderState(const ElementShaderState& state)
{
    CurrentElementShaderState = state;
    if (CurrentShader)
        SetElementUniforms(true, true, true);
}

// Sends CurrentElementShaderState and the flags of one structure to the shader in use; does nothing with the fixed
// pipeline. `highlight` shows the structure on both sides, whatever the other flags. Each shader for structures
// declares only some of these uniforms, and OpenGL ignores the others.
void SetElementUniforms(bool highlight, bool showLeft, bool showRight)
{
    const bool hasShader = CurrentShader || CurrentProgram;
    if (!hasShader)
        return;
    const ElementShaderState& state = CurrentElementShaderState;
    Set("Position", glm::vec4(state.cutPlane.point));
    Set("Normal", glm::vec4(state.cutPlane.normal));
    Set("Alignment", glm::mat4(state.alignmentMatrix));
    Set("Highlight", highlight);
    Set("ShowLeftSide", showLeft);
    Set("ShowRightSide", showRight);
    Set("Opacity", state.opacity);
    Set("LeftOpacity", state.leftOpacity);
    Set("RightOpacity", state.rightOpacity);
    Set("DepthScale", DepthScale);
    Set("MidlinePlane", glm::vec4(state.midline));
    Set("OutlineThickness", OutlineThickness);

    // A texture with displacements deforms the mesh.
    Set("ShouldDisplace", bool(state.displacementGrid));
    Set("VolumeSize", glm::vec3(state.volumeSize));
    if (state.displacementGrid) {
        constexpr int textureUnit = 0;
        glUniform1i(LocationOf("Displacement"), textureUnit);
        glActiveTexture(GL_TEXTURE0 + textureUnit);
        glBindTexture(state.displacementGrid.is2D ? GL_TEXTURE_2D : GL_TEXTURE_3D, state.displacementGrid.texture);
    }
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
