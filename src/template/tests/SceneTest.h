#pragma once

#include "foundation/EncryptedFile.h"
#include "foundation/Paths.h"
#include "foundation/Settings.h"
#include "gl/DrawSettings.h"
#include "gl/FrameBufferObject.h"
#include "gl/ShaderManager.h"
#include "gl/tests/host/GLTest.h"
#include "gl/tests/host/MeshSamples.h"
#include "gui/GuiTaskQueue.h"
#include "gui/HeadControl.h"
#include "gui/MouseInput.h"
#include "gui/ProgressIndicator.h"
#include "gui/WindowGeometry.h"
#include "gui/Workers.h"
#include "template/DataSynk.h"
#include "template/ElementGroup.h"
#include "template/ElementManager.h"
#include "volume/SetFile.h"
#include "volume/VolumeTexture.h"

#include <bit>
#include <filesystem>

namespace osmara {

// A window of 1024 x 768, and the files of a few small body areas.
class SceneTest : public GLTest {
protected:
    static constexpr int Width = 1024, Height = 768;
    static constexpr int Area = 1, OtherArea = 2, Unknown = 77;
    static constexpr int BallId = 42;

    static void SetUpTestSuite()
    {
        StartOffscreenGL();
        ASSERT_TRUE(GlobalShaderManager || LoadShaders());
        StartBackgroundOpenGLTask([] {
            static thread_local OffscreenWorkerContext context;
            return true;
        });
        StartBackgroundRegularTask();
        ElementManager::EnsureInstance();
    }
    static void TearDownTestSuite() { EXPECT_TRUE(StopBackgroundTasks(5000)); }

    void SetUp() override
    {
        screen.emplace(Width, Height);
        Settings::GuiScalePercent = 100;
        UpdateWindowGeometry(Width, Height);
        root = MakeControl<HeadControl>();
        RootControl.Set(root);
        WriteAreas({200, 200, 180}, 2.5);
        scene = MakeControl<DataSynk>();
        DataSynkInstance.Set(scene);
    }

    void TearDown() override
    {
        WaitForWorker();
        RunGuiTasks();
        ElementManager::ClearSelection(false);
        ElementManager::HideAll();
        ProgressIndicator unseen;
        ElementManager::ClearMeshes(unseen);
        DataSynkInstance.Set(nullptr);
        scene.reset();
        EXPECT_TRUE(StopMouseInput(5000));
        RootControl.Set(nullptr);
        root.reset();
        FrameBufferObjects.Clear();
        for (const char* folder : {"Viewer", "Alignments", "Images"})
            std::filesystem::remove_all(folder);
        GLTest::TearDown();
    }

    // All areas of one size, with every slice, and a ball of radius 25 in the middle of the first.
    void WriteAreas(const glm::dvec3& extentMm, double thicknessMm)
    {
        EncryptedFileWriter file(MadePath(GetBodyAreaDataPath()), MakeDataFileKey(dataFileTexts.bodyAreas));
        const auto slices = uint32_t(std::round(extentMm.z / thicknessMm));
        file.WriteUInt32(2);
        for (const uint32_t number : {Area, OtherArea}) {
            file.WriteUInt32(number);
            file.WriteUInt32(number);
            file.WriteString("");
            file.WriteString("");
            for (const uint32_t value : {0u, 0u, 1u, slices})
                file.WriteUInt32(value);
            for (const double length : {thicknessMm, extentMm.x, extentMm.y, extentMm.z})
                file.WriteUInt64(std::bit_cast<uint64_t>(length));
            for (int i = 0; i < 3; ++i)
                file.WriteUInt32(0);
            file.WriteUInt32(slices);
            for (uint32_t slice = 1; slice <= slices; ++slice)
                file.WriteUInt32(slice);
        }
        ASSERT_TRUE(file.Close());
        LoadBodyAreaData();
        WriteBundle(Area, {{BallId, MakeBall(extentMm / 2.0, 25, 20000)}});
        WritePicture(Area, extentMm, 0.5f);
        WritePicture(OtherArea, extentMm, 0.25f);
    }

    static String MadePath(const String& path)
    {
        MakeDirectories(path);
        return path;
    }

    static void WriteBundle(int area, const std::vector<std::pair<int, std::shared_ptr<ComplexObject>>>& meshes)
    {
        EncryptedFileWriter file(MadePath(BaseDirectory + "\\Viewer\\Data\\Y" + String(area) + ".zip.tiny"),
                                 MakeDataFileKey(dataFileTexts.elements));
        file.WriteUInt32(uint32_t(meshes.size()));
        for (const auto& [id, mesh] : meshes) {
            ElementManager::GetElement(id, true);   // as if the library named it
            file.WriteUInt32(uint32_t(id));
            file.WriteString(mesh->Serialize(true));
        }
        ASSERT_TRUE(file.Close());
    }

    static void WritePicture(int area, const glm::dvec3& extentMm, float grey)
    {
        SetFileHeader header;
        header.name = "Body Area Series";
        header.dimensions = {20, 20, 18};
        header.spacingMm = extentMm / glm::dvec3(header.dimensions);
        const std::vector<float> voxels(20 * 20 * 18, grey);
        ASSERT_TRUE(WriteSetFile(MadePath(BaseDirectory + "\\Viewer\\Scans\\S" + String(area) + ".tiny"), header,
                                 voxels.data(), voxels.size()));
    }

    static void WaitForWorker()
    {
        Semaphore done;
        PostBackgroundOpenGLTask("SceneTest", [&] { done.Release(); });
        EXPECT_TRUE(done.Wait(20000));
    }

    std::shared_ptr<BodyArea> Open(int number)
    {
        scene->OpenBodyArea(number, 0, 0);
        WaitForWorker();
        DrawFrame();
        return scene->GetBodyArea();
    }

    void DrawFrame()
    {
        RunGuiTasks();
        scene->OnUpdate();
        screen->Bind();
        screen->Clear(Color::Black);
        scene->Draw();
    }

    static void Show(int elementId, const Color& colour)
    {
        const auto element = ElementManager::GetElement(elementId, true);
        element->SetColor(colour);
        ElementManager::SetVisible(element, true, true, true, true, true);
    }

    // The box around all pixels that the function accepts: left, top, right and bottom.
    template <class Function> glm::ivec4 FindBox(Function accepts) const
    {
        glm::ivec4 box(Width, Height, -1, -1);
        for (int y = 0; y < Height; ++y)
            for (int x = 0; x < Width; ++x)
                if (accepts(screen->At(x, y)))
                    box = {std::min(box.x, x), std::min(box.y, y), std::max(box.z, x), std::max(box.w, y)};
        return box;
    }

    std::shared_ptr<HeadControl> root;
    std::shared_ptr<DataSynk> scene;
};

}
