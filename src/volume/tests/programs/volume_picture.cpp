// Ray-casts a volume file from the front, the side and above. Three more pictures show it cut open, beside a structure,
// and with a slice through it:
//     volume_picture PICTURE.png [FILE.set]
// Without a file it takes a made-up head.

#include "foundation/Paths.h"
#include "gl/GLScopes.h"
#include "gl/mesh/ComplexObject.h"
#include "gl/mesh/MeshShapes.h"
#include "gl/shaders/ShaderManager.h"
#include "gl/tests/host/OffscreenGL.h"
#include "gl/textures/FrameBufferObject.h"
#include "gl/view/Camera.h"
#include "gl/view/DrawSettings.h"
#include "gl/view/DualDepthPeel.h"
#include "gl/view/ViewSettings.h"
#include "gui/Projection.h"
#include "volume/VolumeRenderer.h"

#include <glm/gtc/matrix_transform.hpp>
#include <glm/gtc/type_ptr.hpp>

#include <cstdio>

using namespace osmara;

namespace {

constexpr int Size = 512;

// A skull with brain, eyes and a nose, so that front, side and top differ. Its edges are soft, as a scanner's are.
void MakeHead(BasicVolumeTexture& volume)
{
    volume.dimensions = {128, 160, 140};
    volume.spacingMm = {1.4, 1.3, 1.5};
    volume.AllocateVoxels();
    const struct {
        glm::dvec3 centre, radii;
        float value;
    } shapes[] = {
        {{64, 85, 72}, {50, 66, 60}, 0.35f}, {{64, 85, 72}, {46, 62, 56}, 0.9f}, {{64, 85, 72}, {41, 57, 51}, 0.12f},
        {{64, 85, 72}, {38, 54, 48}, 0.55f}, {{46, 26, 78}, {10, 10, 9}, 0.75f}, {{82, 26, 78}, {10, 10, 9}, 0.75f},
        {{64, 17, 60}, {7, 12, 14}, 0.35f},
    };
    float* voxel = volume.voxels.data();
    for (int z = 0; z < 140; ++z)
        for (int y = 0; y < 160; ++y)
            for (int x = 0; x < 128; ++x, ++voxel)
                for (const auto& shape : shapes) {
                    const double outside = glm::length((glm::dvec3(x, y, z) - shape.centre) / shape.radii) - 1;
                    const double share = glm::smoothstep(-1.0, 1.0, -outside * shape.radii.x / 2);
                    *voxel = static_cast<float>(glm::mix(double(*voxel), double(shape.value), share));
                }
}

struct Scene {
    std::shared_ptr<VolumeTexture> set = std::make_shared<VolumeTexture>();
    std::shared_ptr<FrameBufferObject> target;
    DualDepthPeel peel;
    VolumeRenderer renderer;
};

void SetStructureUniforms()
{
    const glm::mat4 identity(1);
    const auto location = [](const char* name) { return CurrentShader->GetUniformLocation(name); };
    glUniformMatrix4fv(location("Alignment"), 1, false, glm::value_ptr(identity));
    glUniform1i(location("Highlight"), 1);
    for (const char* name : {"Opacity", "LeftOpacity", "RightOpacity"})
        glUniform1f(location(name), 0.8f);
    glUniform1f(location("DepthScale"), DepthScale);
    glUniform4f(location("MidlinePlane"), 1, 0, 0, 0);
}

void DrawView(Scene& scene, const std::shared_ptr<Camera>& camera, ComplexObject* structure, bool withPlane)
{
    const glm::dvec3 centre(scene.set->GetCenter());
    FrameBufferObject& target = *scene.target;
    glEnable(GL_DEPTH_TEST);
    glDepthFunc(GL_LESS);
    target.Bind();
    glClearColor(0, 0, 0, 0);
    target.SelectTarget(2, GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    target.SelectTarget(3, GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    FrameBufferObject::Unbind();

    SetPerspectiveProjection(Size, Size, VerticalFieldOfView, NearPlane, FarPlane);
    glViewport(0, 0, Size, Size);
    glLoadIdentity();
    camera->ApplyViewTransform(centre);
    const glm::vec4 light(glm::vec3(camera->View().Eye()), 1), white(1), dim(0.6f, 0.6f, 0.6f, 1);
    glLightfv(GL_LIGHT0, GL_POSITION, glm::value_ptr(light));
    glLightfv(GL_LIGHT0, GL_DIFFUSE, glm::value_ptr(dim));
    glMaterialfv(GL_FRONT, GL_SPECULAR, glm::value_ptr(dim));
    glMaterialf(GL_FRONT, GL_SHININESS, 32);
    glColorMaterial(GL_FRONT, GL_AMBIENT_AND_DIFFUSE);
    glEnable(GL_COLOR_MATERIAL);
    if (structure)
        scene.peel.Render(scene.target, 2, [&] {
            SetStructureUniforms();
            BeginPrimitiveRestart();
            structure->Draw(Color::Orange);
            EndPrimitiveRestart();
        });
    if (withPlane) {
        target.Bind();
        target.SelectTarget(2, 0);
        scene.set->DrawPlane(glm::dmat4(1), {.point = {centre, 1}}, VolumeOpacity::Everywhere(1), nullptr);
        FrameBufferObject::Unbind();
    }
    scene.renderer.Render(scene.target, glm::dmat4(1), scene.set, nullptr, camera, centre);
}

}

int main(int argc, char** argv)
{
    if (argc < 2) {
        std::puts("volume_picture PICTURE.png [FILE.set]");
        return 2;
    }
    StartOffscreenGL();
    OffscreenScreen screen(3 * Size, 2 * Size);
    if (!LoadShaders())
        return 1;

    const auto volume = std::make_shared<BasicVolumeTexture>("Head");
    if (argc < 3)
        MakeHead(*volume);
    else if (!BasicVolumeTexture::LoadSetFile(FromNativePath(argv[2]), volume)) {
        std::printf("%s is no volume file\n", argv[2]);
        return 1;
    }
    volume->SetPresets({std::make_shared<TransferFunctionPreset>(0.05f, 0.0f, Color::Black),
                        std::make_shared<TransferFunctionPreset>(0.35f, 0.4f, Color(130, 85, 65)),
                        std::make_shared<TransferFunctionPreset>(1.0f, 0.9f, Color(150, 150, 140))});
    volume->threshold = 0.08f;
    Scene scene;
    scene.set->AddTexture(volume, false);
    scene.set->Update();
    scene.target = FrameBufferObjects.Get("View", 4, Size, Size, GL_TEXTURE_2D).lock();

    const glm::dvec3 extent = volume->GetExtentMm();
    const double distance = 0.85 * glm::length(extent);
    const auto ball =
        MakeSphereObject({extent.x * 1.05, extent.y * 0.5, extent.z * 0.5}, static_cast<float>(extent.x * 0.25));
    const struct {
        double yaw, pitch;
        bool clip, structure, plane;
    } views[] = {{0, 0, false, false, false},  {90, 0, false, false, false}, {0, 89, false, false, false},
                 {30, 30, true, false, false}, {30, 20, false, true, false}, {30, 40, true, true, true}};
    for (int i = 0; i < 6; ++i) {
        const auto& view = views[i];
        RendererClip.Set({view.clip, {0, 0, 1, 1}, {0.5, 0.5, 0.5, 1}});
        screen.Bind();
        DrawView(scene, std::make_shared<Camera>(glm::dvec3(view.yaw, view.pitch, 0), glm::dvec3(0, 0, distance)),
                 view.structure ? ball.get() : nullptr, view.plane);

        screen.Bind();
        glDisable(GL_DEPTH_TEST);
        glEnable(GL_BLEND);
        glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        const Texturing2D texturing;
        glColor4ub(255, 255, 255, 255);
        scene.target->DrawColorTexture(3, i % 3 * Size, i / 3 * Size, Size, Size);
        glBindTexture(GL_TEXTURE_2D, 0);
    }
    return screen.Save(argv[1]) ? 0 : 1;
}
