#include "gl/GLScopes.h"
#include "gl/UnitQuad.h"
#include "gl/shaders/CurrentProgram.h"
#include "gl/textures/FrameBufferObject.h"
#include "gui/WindowGeometry.h"
#include "structures/Element.h"
#include "structures/ElementShaders.h"
#include "structures/SectionArea.h"

namespace osmara {

namespace {

constexpr Color SelectedFill{25, 25, 255};
constexpr Color SelectedOutline = Color::Red;
constexpr Color WireframeOutline{0, 140, 255};   // visible on black, grey and white

std::weak_ptr<FrameBufferObject> ElementFBO;
glm::ivec2 LargestView{0};   // minimum size of ElementFBO, because a view may be larger than the window

// Returns false if the program is missing, or if OpenGL offers no shaders.
bool EnableShader(const std::shared_ptr<Shader>& program)
{
    if (!program || !ShadersEnabled)
        return false;
    program->Enable();
    return true;
}

// The cross-section of a structure, and the shader's flags for it.
struct Section {
    const std::shared_ptr<ComplexObject>& mesh;
    const String& viewName;
    PixelArea area;   // contains the whole cross-section
    bool highlight, showLeft, showRight;
};

void SendUniforms(const Section& section)
{
    SetElementUniforms(section.highlight, section.showLeft, section.showRight);
}

// Finds the pixels inside the solid, by counting its surfaces on either side of the cut plane. An open surface can't be
// used, because the count would be wrong wherever it has a crack.
void DrawInsideMask(const Section& section, ComplexObject& solid, FrameBufferObject& mask)
{
    GLAttribScope clip;   // limits clearing and counting to the pixels of the section
    clip.BeginScissorRect(section.area.x, section.area.y, section.area.width, section.area.height);
    mask.Bind();
    {
        const PushedAttributes savedState(GL_ALL_ATTRIB_BITS);
        glClearColor(0, 0, 0, 0);
        constexpr int layer = 0;
        mask.SelectTarget(layer, GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        glDisable(GL_CULL_FACE);
        glDisable(GL_DEPTH_TEST);
        glDepthMask(GL_FALSE);
        glEnable(GL_BLEND);
        glBlendFunc(GL_ONE, GL_ONE);   // adds up the surfaces at each pixel
        if (EnableShader(ElementShaders.insideMask)) {
            SendUniforms(section);
            solid.Draw(Color::White);
        }
    }
    FrameBufferObject::Unbind();
}

// Fills the pixels that are inside the solid, according to the counts in the mask.
void FillSection(const Section& section, const Color& colour, const FrameBufferObject& mask)
{
    GLAttribScope clip;
    clip.BeginScissorRect(section.area.x, section.area.y, section.area.width, section.area.height);
    if (!EnableShader(ElementShaders.fill))
        return;
    SendUniforms(section);
    CurrentShader->SetUniformColor("SolidColor", colour);
    glUniform2f(CurrentShader->GetUniformLocation("FrameSize"), float(mask.Width()), float(mask.Height()));

    constexpr int textureUnit = 0, maskLayer = 0;
    glUniform1i(CurrentShader->GetUniformLocation("FrontTex"), textureUnit);
    glActiveTexture(GL_TEXTURE0 + textureUnit);   // only now, because SendUniforms binds another texture to this unit
    mask.BindColorTexture(maskLayer);
    DrawUnitQuad();
    Shader::Disable();
}

// Draws the line in which the cut plane crosses the mesh. A geometry shader computes it, or else the processor.
void DrawOutline(const Section& section, const Color& colour)
{
    const bool hasGeometryShaders = UseGeometryShaders && GLEW_VERSION_3_2;
    if (hasGeometryShaders) {
        if (!EnableShader(ElementShaders.crossSection))
            return;
        SendUniforms(section);
        section.mesh->Draw(colour);
        return;
    }
    if (!EnableShader(ElementShaders.outlineStencil))
        return;
    SendUniforms(section);
    section.mesh->DrawSection(section.viewName, colour, CurrentElementShaderState.alignmentMatrix,
                              CurrentElementShaderState.cutPlane);
}

}

void GetElementFBO()
{
    constexpr int layers = 2;
    ElementFBO = FrameBufferObjects.Get("ElementFBO", layers, std::max(TileWidth(), LargestView.x),
                                        std::max(TileHeight(), LargestView.y), GL_TEXTURE_2D);
}

// Returns ElementFBO, which first becomes larger if the view doesn't fit into it. Null if it doesn't exist.
static std::shared_ptr<FrameBufferObject> GetMaskFor(const FrameBufferObject& view)
{
    const auto mask = ElementFBO.lock();
    const bool isTooSmall = mask && (mask->Width() < view.Width() || mask->Height() < view.Height());
    if (!isTooSmall)
        return mask;
    LargestView = glm::max(LargestView, {view.Width(), view.Height()});
    GetElementFBO();
    return ElementFBO.lock();
}

// Draws the cross-section in the current cut plane into the view's second layer: an outline, and a filled area if the
// mesh is closed. With `withQuery`, the graphics card counts the pixels for GetQueryResult.
void Element::Draw(const std::shared_ptr<FrameBufferObject>& view, bool withQuery)
{
    const auto mask = view ? GetMaskFor(*view) : nullptr;
    const ElementShaderState& state = CurrentElementShaderState;
    const bool isDisplaced = bool(state.displacementGrid);   // a grid deforms the mesh in the shader
    const auto [surface, solid] = GetShape(isDisplaced);
    const bool isShown = IsShown(), isSelected = selected;
    const bool isInWireframeMode = WireframeMode && category == WireframeCategory;
    if (!isShown && !isSelected && !isInWireframeMode)
        return;
    if (!mask || !surface || !solid || state.unregistered.Contains(scanIdentity))
        return;
    // A displaced mesh may cross the plane even if `solid` doesn't. FindSectionArea takes this into account.
    if (!isDisplaced && !solid->CrossesPlane(state.alignmentMatrix, state.cutPlane))
        return;
    const PixelArea area = FindSectionArea(surface->GetBounds());
    if (area.IsEmpty())
        return;

    // A hidden structure that is selected or in WireframeMode gets an outline on both sides, but is not filled.
    const bool isFilled = isShown && solid->IsClosed();
    const Section section{.mesh = surface,
                          .viewName = view->name,
                          .area = area,
                          .highlight = !isShown || isSelected,
                          .showLeft = !isShown || showLeft,
                          .showRight = !isShown || showRight};
    const Color fillColour = isSelected ? SelectedFill : Color(colour);
    const Color shownOutline = isShown ? Color(outlineColour) : WireframeOutline;
    if (isFilled)
        DrawInsideMask(section, *solid, *mask);

    view->Bind();
    constexpr int structureLayer = 1;
    constexpr unsigned clearNothing = 0;
    view->SelectTarget(structureLayer, clearNothing);
    {
        const PushedAttributes savedState(GL_ALL_ATTRIB_BITS);
        glDisable(GL_LINE_SMOOTH);   // Mesa draws very short smooth lines to infinity, and outlines are full of them
        glDisable(GL_DEPTH_TEST);
        glDepthMask(GL_FALSE);
        glEnable(GL_BLEND);
        glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        if (withQuery) {
            if (!query)
                query.Create();
            glBeginQuery(GL_SAMPLES_PASSED, query);
        }
        if (isFilled)
            FillSection(section, fillColour, *mask);
        DrawOutline(section, isSelected ? SelectedOutline : shownOutline);
        if (withQuery)
            glEndQuery(GL_SAMPLES_PASSED);
        Shader::Disable();   // the outline's geometry shader would reject what is drawn next
    }
    FrameBufferObject::Unbind();
}

// Draws the whole mesh with the shader that the caller has enabled.
void Element::DrawPlain()
{
    const ElementShaderState& state = CurrentElementShaderState;
    const bool isDisplaced = bool(state.displacementGrid);   // a grid deforms the mesh in the shader
    const auto mesh = GetShape(isDisplaced).surface;
    const bool isSelected = selected;
    const bool isVisible = IsShown() || isSelected;
    if (!mesh || !isVisible || state.unregistered.Contains(scanIdentity))
        return;
    SetElementUniforms(isSelected, showLeft, showRight);
    mesh->Draw(isSelected ? SelectedOutline : Color(colour));
}

// Returns how many pixels the last Draw with a query produced. Waits until the graphics card has drawn them.
unsigned Element::GetQueryResult()
{
    querySamples = 0;
    if (query)
        glGetQueryObjectuiv(query, GL_QUERY_RESULT, &querySamples);
    return querySamples;
}

void Element::UpdateDisplayObject()
{
    if (const auto mesh = GetDisplayObject())
        mesh->CreateBuffers();
}

void BeginElementPass()
{
    BeginPrimitiveRestart();
}

void EndElementPass()
{
    EndPrimitiveRestart();
}

}
