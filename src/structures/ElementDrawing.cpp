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

// Counts surfaces at each pixel, see DrawInsideMask. All structures use the same one, each after the other.
std::weak_ptr<FrameBufferObject> InsideMask;
glm::ivec2 LargestView{0};   // the minimum size of InsideMask, because a view may be larger than the window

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
    PixelArea area;   // contains the whole cross-section
    bool isFilled;
    Color fillColour, outlineColour;
    bool highlight, showLeft, showRight;
};

void SendUniforms(const Section& section)
{
    SetElementUniforms(section.highlight, section.showLeft, section.showRight);
}

// Counts at each pixel of the mask how many surfaces of the solid are below the cut plane, and how many are above. Both
// numbers are odd where the plane is inside the solid, and only there. An open surface can't be used, because the
// counts would be wrong wherever it has a crack.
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

// Fills the pixels where the cut plane is inside the solid. The shader finds them by the counts that DrawInsideMask has
// written into the mask.
void FillSection(const Section& section, const FrameBufferObject& mask)
{
    GLAttribScope clip;
    clip.BeginScissorRect(section.area.x, section.area.y, section.area.width, section.area.height);
    if (!EnableShader(ElementShaders.fill))
        return;
    SendUniforms(section);
    CurrentShader->SetUniformColor("SolidColor", section.fillColour);
    glUniform2f(CurrentShader->GetUniformLocation("FrameSize"), float(mask.Width()), float(mask.Height()));

    constexpr int textureUnit = 0, maskLayer = 0;
    glUniform1i(CurrentShader->GetUniformLocation("FrontTex"), textureUnit);
    glActiveTexture(GL_TEXTURE0 + textureUnit);   // only now, because SendUniforms binds another texture to this unit
    mask.BindColorTexture(maskLayer);
    DrawUnitQuad();
    Shader::Disable();
}

// Draws the line in which the cut plane crosses the mesh.
void DrawOutline(const Section& section, const String& viewName)
{
    const bool canShaderCutMesh = UseGeometryShaders && GLEW_VERSION_3_2;
    if (canShaderCutMesh) {
        if (!EnableShader(ElementShaders.crossSection))
            return;
        SendUniforms(section);
        section.mesh->Draw(section.outlineColour);
        return;
    }
    // The processor cuts the mesh. The result is kept by the view's name, until the plane or the alignment changes.
    if (!EnableShader(ElementShaders.precutOutline))
        return;
    SendUniforms(section);
    section.mesh->DrawSection(viewName, section.outlineColour, CurrentElementShaderState.alignmentMatrix,
                              CurrentElementShaderState.cutPlane);
}

// Draws into the view's second layer, which is for structures. The graphics card counts the pixels in `pixelQuery`,
// unless that is 0.
void DrawIntoView(FrameBufferObject& view, const Section& section, const FrameBufferObject& mask, unsigned pixelQuery)
{
    constexpr int structureLayer = 1;
    constexpr unsigned clearNothing = 0;
    view.Bind();
    view.SelectTarget(structureLayer, clearNothing);
    {
        const PushedAttributes savedState(GL_ALL_ATTRIB_BITS);
        glDisable(GL_LINE_SMOOTH);   // Mesa draws very short smooth lines to infinity, and outlines are full of them
        glDisable(GL_DEPTH_TEST);
        glDepthMask(GL_FALSE);
        glEnable(GL_BLEND);
        glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        if (pixelQuery)
            glBeginQuery(GL_SAMPLES_PASSED, pixelQuery);
        if (section.isFilled)
            FillSection(section, mask);
        DrawOutline(section, view.name);
        if (pixelQuery)
            glEndQuery(GL_SAMPLES_PASSED);
        Shader::Disable();   // the outline's geometry shader would reject what is drawn next
    }
    FrameBufferObject::Unbind();
}

}

// Creates InsideMask, or changes its size to that of the window. Never smaller than LargestView.
void GetElementFBO()
{
    constexpr int layers = 2;
    InsideMask = FrameBufferObjects.Get("ElementFBO", layers, std::max(TileWidth(), LargestView.x),
                                        std::max(TileHeight(), LargestView.y), GL_TEXTURE_2D);
}

// Returns the framebuffer for DrawInsideMask, and enlarges it first if it is smaller than the view. Null before the
// first call of GetElementFBO.
static std::shared_ptr<FrameBufferObject> GetInsideMask(const FrameBufferObject& view)
{
    const auto mask = InsideMask.lock();
    const bool isTooSmall = mask && (mask->Width() < view.Width() || mask->Height() < view.Height());
    if (!isTooSmall)
        return mask;
    LargestView = glm::max(LargestView, {view.Width(), view.Height()});
    GetElementFBO();   // makes it at least as large as LargestView
    return InsideMask.lock();
}

// Draws the cross-section in the current cut plane into the view: an outline, and a filled area if the mesh is closed.
// With `withQuery`, the graphics card counts the pixels for GetQueryResult.
void Element::Draw(const std::shared_ptr<FrameBufferObject>& view, bool withQuery)
{
    const auto mask = view ? GetInsideMask(*view) : nullptr;
    const ElementShaderState& state = CurrentElementShaderState;
    const bool isDisplaced = bool(state.displacementGrid);   // a grid deforms the mesh in the shader
    const auto [surface, solid] = GetShape(isDisplaced);
    const bool isShown = IsShown(), isSelected = selected;
    const bool isInWireframeMode = WireframeMode && category == WireframeCategory;
    if (!isShown && !isSelected && !isInWireframeMode)
        return;
    const bool isPositionUnknown = state.unregistered.Contains(scanIdentity);   // relative to the visible scan
    if (!mask || !surface || !solid || isPositionUnknown)
        return;
    // A displaced mesh may cross the plane even if `solid` doesn't. FindSectionArea takes this into account.
    if (!isDisplaced && !solid->CrossesPlane(state.alignmentMatrix, state.cutPlane))
        return;
    const PixelArea area = FindSectionArea(surface->GetBounds());
    if (area.IsEmpty())
        return;

    // A hidden structure that is selected or in WireframeMode gets an outline on both sides, but is not filled.
    const Color unselectedOutline = isShown ? Color(outlineColour) : WireframeOutline;
    const Section section{.mesh = surface,
                          .area = area,
                          .isFilled = isShown && solid->IsClosed(),
                          .fillColour = isSelected ? SelectedFill : Color(colour),
                          .outlineColour = isSelected ? SelectedOutline : unselectedOutline,
                          .highlight = !isShown || isSelected,
                          .showLeft = !isShown || showLeft,
                          .showRight = !isShown || showRight};
    if (section.isFilled)
        DrawInsideMask(section, *solid, *mask);

    constexpr unsigned noQuery = 0;
    if (withQuery && !query)
        query.Create();
    DrawIntoView(*view, section, *mask, withQuery ? unsigned(query) : noQuery);
}

// Draws the whole mesh with the shader that the caller has enabled. Where to draw it, and how opaque, was set before by
// SetElementShaderState. Contours and tools are left out if their position on the visible scan is unknown.
void Element::DrawPlain()
{
    const ElementShaderState& state = CurrentElementShaderState;
    const bool isDisplaced = bool(state.displacementGrid);   // a grid deforms the mesh in the shader
    const auto mesh = GetShape(isDisplaced).surface;
    const bool isSelected = selected;
    const bool isVisible = IsShown() || isSelected;
    const bool isPositionUnknown = state.unregistered.Contains(scanIdentity);
    if (!mesh || !isVisible || isPositionUnknown)
        return;
    SetElementUniforms(isSelected, showLeft, showRight);
    mesh->Draw(isSelected ? SelectedOutline : Color(colour));
}

// Returns how many pixels the last Draw with a query produced; 0 if there was none. Waits until the graphics card has
// drawn them.
unsigned Element::GetQueryResult()
{
    unsigned pixels = 0;
    if (query)
        glGetQueryObjectuiv(query, GL_QUERY_RESULT, &pixels);
    return pixels;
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
