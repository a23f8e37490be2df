#include "gl/GLScopes.h"
#include "gl/UnitQuad.h"
#include "gl/shaders/CurrentProgram.h"
#include "gl/textures/FrameBufferObject.h"
#include "gui/WindowGeometry.h"
#include "structures/Element.h"
#include "structures/ElementShaders.h"
#include "structures/SectionArea.h"

#include <optional>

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

// How a structure is drawn where the cut plane crosses it.
struct SectionStyle {
    bool canBeFilled;   // otherwise it gets only an outline
    Color fillColour, outlineColour;
    bool highlight, showLeft, showRight;   // for SetElementUniforms
};

struct Section {
    const std::shared_ptr<ComplexObject> mesh;
    PixelArea area;   // contains the whole cross-section
    bool isFilled;
    SectionStyle style;
};

void SendUniforms(const Section& section)
{
    SetElementUniforms(section.style.highlight, section.style.showLeft, section.style.showRight);
}

// Makes OpenGL draw all surfaces at each pixel, whatever their depth and direction, and add up their colours.
void AddUpSurfaces()
{
    glDisable(GL_CULL_FACE);
    glDisable(GL_DEPTH_TEST);
    glDepthMask(GL_FALSE);
    glEnable(GL_BLEND);
    glBlendFunc(GL_ONE, GL_ONE);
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
        AddUpSurfaces();
        if (EnableShader(ElementShaders.insideMask)) {
            SendUniforms(section);
            solid.Draw(Color::White);
        }
    }
    FrameBufferObject::Unbind();
}

// Lets the shader in use read the counts that DrawInsideMask has written. Call this after SendUniforms, which may bind
// another texture to the same unit.
void BindInsideMask(const FrameBufferObject& mask)
{
    constexpr int textureUnit = 0, layer = 0;
    glUniform2f(CurrentShader->GetUniformLocation("FrameSize"), float(mask.Width()), float(mask.Height()));
    glUniform1i(CurrentShader->GetUniformLocation("FrontTex"), textureUnit);
    glActiveTexture(GL_TEXTURE0 + textureUnit);
    mask.BindColorTexture(layer);
}

// Fills the pixels where the cut plane is inside the solid. The shader finds them by the counts in the mask.
void FillSection(const Section& section, const FrameBufferObject& mask)
{
    GLAttribScope clip;   // limits the drawing to the pixels of the section
    clip.BeginScissorRect(section.area.x, section.area.y, section.area.width, section.area.height);
    if (!EnableShader(ElementShaders.fill))
        return;
    SendUniforms(section);
    CurrentShader->SetUniformColor("SolidColor", section.style.fillColour);
    BindInsideMask(mask);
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
        section.mesh->Draw(section.style.outlineColour);
        return;
    }
    // The processor cuts the mesh. The result is kept by the view's name, until the plane or the alignment changes.
    if (!EnableShader(ElementShaders.precutOutline))
        return;
    SendUniforms(section);
    section.mesh->DrawSection(viewName, section.style.outlineColour, CurrentElementShaderState.alignmentMatrix,
                              CurrentElementShaderState.cutPlane);
}

// Sets how structures are drawn over what is in the view already, whatever its depth.
void BlendOverView()
{
    glDisable(GL_LINE_SMOOTH);   // Mesa draws very short smooth lines to infinity, and outlines are full of them
    glDisable(GL_DEPTH_TEST);
    glDepthMask(GL_FALSE);
    glEnable(GL_BLEND);
    glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
}

// Draws the section into the view's second layer, which is for structures. The graphics card counts the pixels in
// `pixelQuery`, unless that is 0.
void DrawIntoView(FrameBufferObject& view, const Section& section, const FrameBufferObject& mask, unsigned pixelQuery)
{
    constexpr int structureLayer = 1;
    constexpr unsigned clearNothing = 0;
    view.Bind();
    view.SelectTarget(structureLayer, clearNothing);
    {
        const PushedAttributes savedState(GL_ALL_ATTRIB_BITS);
        BlendOverView();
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

// Returns the framebuffer in which DrawInsideMask counts; null before the first frame. It must be at least as large as
// the view, and so is replaced by a larger one if necessary.
static std::shared_ptr<FrameBufferObject> GetMaskForView(const FrameBufferObject& view)
{
    const auto mask = InsideMask.lock();
    const bool isTooSmall = mask && (mask->Width() < view.Width() || mask->Height() < view.Height());
    if (!isTooSmall)
        return mask;
    LargestView = glm::max(LargestView, {view.Width(), view.Height()});
    GetElementFBO();   // replaces InsideMask by one that is at least as large as LargestView
    return InsideMask.lock();
}

// Returns nullopt if the element is not drawn. A hidden element is drawn if it is selected, or if it is an outer
// structure in WireframeMode: it then gets an outline on both halves of the screen.
static std::optional<SectionStyle> FindSectionStyle(const Element& element)
{
    const bool isSelected = element.selected;
    if (element.IsShown())
        return SectionStyle{.canBeFilled = true,
                            .fillColour = isSelected ? SelectedFill : Color(element.colour),
                            .outlineColour = isSelected ? SelectedOutline : Color(element.outlineColour),
                            .highlight = isSelected,
                            .showLeft = element.showLeft,
                            .showRight = element.showRight};
    const bool isInWireframeMode = WireframeMode && element.category == WireframeCategory;
    if (!isSelected && !isInWireframeMode)
        return std::nullopt;
    return SectionStyle{.canBeFilled = false,
                        .fillColour = {},
                        .outlineColour = isSelected ? SelectedOutline : WireframeOutline,
                        .highlight = true,
                        .showLeft = true,
                        .showRight = true};
}

// Returns the pixels in which the current cut plane may cross a structure; none if it misses the structure. `surface`
// is the mesh that is drawn, and `solid` the closed mesh that determines what is inside.
static PixelArea FindCrossedPixels(const ComplexObject& surface, const ComplexObject& solid)
{
    const ElementShaderState& state = CurrentElementShaderState;
    // While a grid deforms the surface, it may cross the plane even if `solid` doesn't. FindSectionArea knows how far
    // the grid moves it.
    const bool isDeformedByShader = bool(state.displacementGrid);
    if (!isDeformedByShader && !solid.CrossesPlane(state.alignmentMatrix, state.cutPlane))
        return {};
    return FindSectionArea(surface.GetBounds());
}

// Decides where and how an element with these meshes is drawn. Returns nullopt if it isn't drawn at all: if it is
// hidden, has no mesh or misses the cut plane, or if its position on the visible scan is unknown.
static std::optional<Section> FindSection(const Element& element, const std::shared_ptr<ComplexObject>& surface,
                                          const std::shared_ptr<ComplexObject>& solid)
{
    const std::optional<SectionStyle> style = FindSectionStyle(element);
    if (!style || !surface || !solid)
        return std::nullopt;
    const bool isPositionUnknown = CurrentElementShaderState.unregistered.Contains(element.scanIdentity);
    if (isPositionUnknown)
        return std::nullopt;
    const PixelArea area = FindCrossedPixels(*surface, *solid);
    if (area.IsEmpty())
        return std::nullopt;
    const bool isFilled = style->canBeFilled && solid->IsClosed();
    return Section{.mesh = surface, .area = area, .isFilled = isFilled, .style = *style};
}

// Draws the cross-section in the current cut plane into the view: an outline, and a filled area if the mesh is closed.
// With `withQuery`, the graphics card counts the pixels for GetQueryResult.
void Element::Draw(const std::shared_ptr<FrameBufferObject>& view, bool withQuery)
{
    const auto mask = view ? GetMaskForView(*view) : nullptr;
    if (!mask)
        return;
    const bool isDeformedByShader = bool(CurrentElementShaderState.displacementGrid);
    const auto [surface, solid] = GetShape(isDeformedByShader);
    const std::optional<Section> section = FindSection(*this, surface, solid);
    if (!section)
        return;

    if (section->isFilled)
        DrawInsideMask(*section, *solid, *mask);
    constexpr unsigned noQuery = 0;
    if (withQuery && !query)
        query.Create();
    DrawIntoView(*view, *section, *mask, withQuery ? unsigned(query) : noQuery);
}

// Draws the whole mesh with the shader that the caller has enabled. Where to draw it, and how opaque, was set before by
// SetElementShaderState. Contours and tools are left out if their position on the visible scan is unknown.
void Element::DrawPlain()
{
    const ElementShaderState& state = CurrentElementShaderState;
    const bool isDeformedByShader = bool(state.displacementGrid);
    const auto mesh = GetShape(isDeformedByShader).surface;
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
