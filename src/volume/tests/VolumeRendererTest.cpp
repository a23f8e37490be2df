#include "volume/VolumeRenderer.h"

#include "gl/Camera.h"
#include "gl/DrawSettings.h"
#include "gl/FrameBufferObject.h"
#include "gl/ShaderManager.h"
#include "gl/tests/host/GLTest.h"

#include <functional>

namespace osmara {
namespace {

constexpr int Size = 128;

std::shared_ptr<BasicVolumeTexture> MakeVolume(const glm::ivec3& dimensions, const std::function<float(glm::ivec3)>& value)
{
    const auto volume = std::make_shared<BasicVolumeTexture>("Test");
    volume->dimensions = dimensions;
    volume->spacingMm = glm::dvec3(1);
    for (int z = 0; z < dimensions.z; ++z)
        for (int y = 0; y < dimensions.y; ++y)
            for (int x = 0; x < dimensions.x; ++x)
                volume->voxels.push_back(value({x, y, z}));
    return volume;
}

// Casts rays through one volume from 200 mm away, before an empty view.
class RayCasting : public GLTest {
protected:
    void SetUp() override
    {
        GLTest::SetUp();
        ASSERT_TRUE(LoadShaders());
        target = targets.Get("View", 4, Size, Size, GL_TEXTURE_2D).lock();
        camera = std::make_shared<Camera>(glm::dvec3(0, 0, 0), glm::dvec3(0, 0, 200));
        DrawSettings()->Reset(Size, Size);
        RendererClip.Set({});
    }

    void Show(const std::shared_ptr<BasicVolumeTexture>& volume)
    {
        set->ClearTextures();
        volume->SetPresets({std::make_shared<TransferFunctionPreset>(0.0f, 0.5f, Color::Grey),
                            std::make_shared<TransferFunctionPreset>(1.0f, 0.5f, Color::Grey)});
        set->AddTexture(volume, false);
        set->Update();
    }

    void Cast()
    {
        glEnable(GL_DEPTH_TEST);
        glDepthFunc(GL_LESS);
        target->Bind();
        glClearColor(0, 0, 0, 0);
        for (const int layer : {2, 3})
            target->SelectTarget(layer, GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        FrameBufferObject::Unbind();
        if (drawSlices)
            drawSlices();

        VolumeRenderer renderer;
        renderer.SetMode(mode);
        renderer.Render(target, glm::dmat4(1), set, nullptr, camera, set->GetCenter());
        pixels.resize(Size * Size);
        target->Bind();
        glReadBuffer(GL_COLOR_ATTACHMENT3);
        glReadPixels(0, 0, Size, Size, GL_RGBA, GL_FLOAT, pixels.data());
        FrameBufferObject::Unbind();
    }
    const glm::vec4& At(int x, int y) const { return pixels[y * Size + x]; }

    FBORegistry targets;
    std::shared_ptr<FrameBufferObject> target;
    std::shared_ptr<VolumeTexture> set = std::make_shared<VolumeTexture>();
    std::shared_ptr<Camera> camera;
    std::function<void()> drawSlices;
    std::vector<glm::vec4> pixels;
    int mode = VolumeRenderer::TransferFunction;
};

TEST_F(RayCasting, UniformVolumeHasTheColourOfItsTable)
{
    const auto settings = DrawSettings();
    settings->LightAmbient = settings->LightDiffuse = settings->MaterialSpecular = settings->MaterialShininess = 0;
    Show(MakeVolume(glm::ivec3(64), [](glm::ivec3) { return 0.5f; }));
    Cast();
    EXPECT_NEAR(At(64, 64).a, 0.956, 0.002);
    EXPECT_NEAR(At(64, 64).r, 0.480, 0.002);
    EXPECT_EQ(At(2, 2), glm::vec4(0));
}

}
}
