// Draws the simple shapes and the outline of a capsule that is cut lengthwise:
//     mesh_picture PICTURE.png

#include "gl/mesh/MeshShapes.h"
#include "gl/tests/host/MeshSamples.h"
#include "gl/tests/host/OffscreenGL.h"

#include <cstdio>

using namespace osmara;

int main(int argc, char** argv)
{
    if (argc < 2) {
        std::fprintf(stderr, "mesh_picture PICTURE.png\n");
        return 2;
    }
    StartOffscreenGL();
    const OffscreenScreen screen(640, 480);
    glMatrixMode(GL_PROJECTION);
    glLoadIdentity();
    glOrtho(0, 320, 240, 0, -200, 200);   // millimetres
    glMatrixMode(GL_MODELVIEW);
    const auto shader = MakeOneColourShader();
    shader->Enable();

    BeginPrimitiveRestart();
    MakeSphereObject({60, 60, 0}, 40)->Draw(Color::Red);
    MakeArrowObject({150, 40, 30}, {270, 80, -30}, 20)->Draw(Color::Green);
    MakePolylineObject({60, 170, 0}, 45, 4)->Draw(Color::LightBlue);
    MakeDiscObject({150, 170, 0}, {160, 180, 9}, 35)->Draw(Color::Yellow);
    MakeArrowObject({220, 170, 0}, {290, 170, 0}, 20)
        ->DrawSection("lengthwise", Color::White, glm::dmat4(1), {{0, 0, 0, 1}, {0, 0, 1, 0}});
    EndPrimitiveRestart();

    const GLenum error = glGetError();
    if (error != GL_NO_ERROR)
        std::fprintf(stderr, "OpenGL error %u\n", error);
    return error == GL_NO_ERROR && screen.Save(argv[1]) ? 0 : 1;
}
