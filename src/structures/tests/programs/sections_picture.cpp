// Cuts a few structures as the axial view does: a ball, an open tube, a selected ball, and one that is shown on one
// half of the screen only:
//     sections_picture PICTURE.png

#include "gl/mesh/MeshShapes.h"
#include "gl/shaders/ShaderManager.h"
#include "gl/tests/host/MeshSamples.h"
#include "gl/tests/host/OffscreenGL.h"
#include "gl/textures/FrameBufferObject.h"
#include "gui/WindowGeometry.h"
#include "structures/ElementManager.h"

#include <cstdio>

using namespace osmara;

constexpr int Size = 600;

int main(int argc, char** argv)
{
    if (argc < 2) {
        std::fprintf(stderr, "sections_picture PICTURE.png\n");
        return 2;
    }
    StartOffscreenGL();
    const OffscreenScreen screen(Size, Size);
    if (!LoadShaders())
        return 1;
    MakeElementShaders();
    UpdateWindowGeometry(Size, Size);
    GetElementFBO();
    const auto view = FrameBufferObjects.Get("View", 2, Size, Size, GL_TEXTURE_2D).lock();
    view->Bind();
    glClearColor(0.8f, 0.8f, 0.8f, 1);
    view->SelectTarget(1, GL_COLOR_BUFFER_BIT);
    FrameBufferObject::Unbind();

    const auto group = MakeElementGroup("Structures");
    const auto add = [&](const char* name, const std::shared_ptr<ComplexObject>& mesh, const Color& colour) {
        const auto element = group->FindByName(name, true);
        element->colour = colour;
        element->AppendObject(mesh);
        return element;
    };
    const auto tube = MakeCylinderObject({40, 40, -20}, {40, 40, 40}, 20);
    add("ball", MakeBall({-40, 40, 0}, 30, 10000), Color::Green);
    add("tube", std::make_shared<ComplexObject>(tube->GetPolyData(), false), Color::Orange);
    add("selected", MakeBall({50, -40, 0}, 30, 10000), Color::Green)->selected = true;
    add("half", MakeBall({0, -40, 0}, 25, 10000), Color::Purple)->showRight = false;

    glMatrixMode(GL_PROJECTION);
    glLoadIdentity();
    glOrtho(-100, 100, -100, 100, -100, 100);   // millimetres
    glMatrixMode(GL_MODELVIEW);
    ElementShaderState state;
    state.cutPlane = {{0, 0, 10, 1}, {0, 0, 1, 0}};
    SetElementShaderState(state);
    group->Draw(view, true);

    glEnable(GL_TEXTURE_2D);
    screen.Bind();
    glColor3f(1, 1, 1);
    view->DrawColorTexture(1, 0, 0, Size, Size);
    return glGetError() == GL_NO_ERROR && screen.Save(argv[1]) ? 0 : 1;
}
