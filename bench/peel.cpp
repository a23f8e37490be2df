// Transparent structures are peeled layer by layer. Few scenes need all passes: how much does stopping early save?
// The yardstick is the same scene with a tiny heap of layers in a corner, which keeps every pass busy.

#include "bench/Bench.h"
#include "gl/mesh/MeshShapes.h"
#include "gl/shaders/ShaderManager.h"
#include "gl/tests/host/OffscreenGL.h"
#include "gl/textures/FrameBufferObject.h"
#include "gl/view/DualDepthPeel.h"

#include <glm/gtc/type_ptr.hpp>

#include <functional>

using namespace osmara;

namespace {

void SetUniforms()
{
    const glm::mat4 identity(1);
    const auto location = [](const char* name) { return CurrentShader->GetUniformLocation(name); };
    glUniformMatrix4fv(location("Alignment"), 1, false, glm::value_ptr(identity));
    glUniform1i(location("Highlight"), 1);
    glUniform1f(location("Opacity"), 0.5f);
    glUniform1f(location("DepthScale"), 0.01f);
}

void DrawHeap()
{
    for (int i = 0; i < 12; ++i) {
        glPushMatrix();
        glTranslatef(0, 0, static_cast<float>(i));
        glRectf(-10, -10, -9.9f, -9.9f);
        glPopMatrix();
    }
}

double TimeOf(const std::function<void()>& scene)
{
    static DualDepthPeel peel;
    const auto target = FrameBufferObjects.Get("View", 1, 1024, 768, GL_TEXTURE_2D).lock();
    const auto draw = [&] {
        peel.Render(target, 0, [&] {
            SetUniforms();
            BeginPrimitiveRestart();
            scene();
            EndPrimitiveRestart();
        });
        glFinish();
    };
    draw();
    return Seconds(draw);
}

}

int main()
{
    StartOffscreenGL();
    const OffscreenScreen screen(1024, 768);
    LoadShaders();
    glViewport(0, 0, 1024, 768);
    glMatrixMode(GL_PROJECTION);
    glLoadIdentity();
    glOrtho(-10, 10, -10, 10, -20, 20);
    glMatrixMode(GL_MODELVIEW);

    std::vector<std::shared_ptr<ComplexObject>> sideBySide, nested;
    for (int i = 0; i < 100; ++i)
        sideBySide.push_back(MakeSphereObject({i % 10 * 2 - 9, i / 10 * 2 - 9, 0}, 0.9f));
    for (int i = 1; i <= 8; ++i)
        nested.push_back(MakeSphereObject({0, 0, 0}, static_cast<float>(i)));

    const struct {
        const char* name;
        std::vector<std::shared_ptr<ComplexObject>>& spheres;
        double atMost;
    } scenes[] = {{"100 spheres side by side, against all passes", sideBySide, 0.6},
                  {"8 nested spheres, against all passes", nested, 1.1}};
    for (const auto& scene : scenes) {
        const auto draw = [&] {
            for (const auto& sphere : scene.spheres)
                sphere->Draw(Color::White);
        };
        const double all = TimeOf([&] {
            draw();
            DrawHeap();
        });
        Report(scene.name, TimeOf(draw) / all, scene.atMost);
    }
}
