#include "browser/PACSImport.h"

#include "dicom/DicomDirectory.h"
#include "dicom/ImageRecord.h"
#include "dicom/ImportDicomImage.h"
#include "dicom/ImportDicomSeries.h"
#include "dicom/tests/samples/SampleSeries.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/widgets/Button.h"
#include "template/tests/SceneTest.h"

#include <functional>

using namespace osmara;

class PACSImportTest : public SceneTest {
protected:
    void SetUp() override
    {
        SceneTest::SetUp();
        ASSERT_TRUE(LoadOffscreenFonts());
        box = MakeControl<MessageBoxForm>("MessageBox", 0, 0, 400, 200);
        MessageBoxFormInstance.Set(box);
        root->AddChild(box);
    }
    void TearDown() override
    {
        MessageBoxFormInstance.Set(nullptr);
        box.reset();
        SceneTest::TearDown();
    }

    std::shared_ptr<ImportDicomSeries> Import(const SampleSeries& sample, const char* answer)
    {
        directory = std::make_shared<DicomDirectory>();
        for (unsigned slice = 0; slice < sample.slices; ++slice)
            directory->AddFile(MakeInstance(sample, slice), "");
        const auto series = directory->FindSeries(sample.seriesUid);
        PACSImport::PromptImportMode(series);
        PACSImport::PromptImportMode(series);   // one question is enough
        RunGuiTasks();
        Press(answer);
        Press(answer);   // a double click
        RunGuiTasks();
        WaitForWorker();
        RunGuiTasks();
        return series;
    }

    void Press(const String& text)
    {
        const std::function<void(const std::shared_ptr<Control>&)> walk = [&](const std::shared_ptr<Control>& control) {
            if (const auto button = std::dynamic_pointer_cast<Button>(control); button && button->GetText() == text)
                button->clicked(button);
            for (const auto& child : control->GetChildren())
                walk(child);
        };
        walk(root);
    }

    std::shared_ptr<DicomDirectory> directory;
    std::shared_ptr<MessageBoxForm> box;
};

// Values from -1000 to 1500.
static SampleSeries Scan()
{
    SampleSeries scan;
    scan.columns = 50;
    scan.rows = 50;
    scan.slices = 1;
    scan.description = "Chest";
    scan.elements = {{DCM_WindowCenter, "50"}, {DCM_WindowWidth, "350"}};
    return scan;
}

TEST_F(PACSImportTest, AScanJoinsTheSceneWithTheWindowItWasLookedAt)
{
    Open(Area);
    const size_t before = scene->GetVolumeTexture()->Count();
    Import(Scan(), "Append To Images");
    const auto volumes = scene->GetVolumeTexture()->GetTextures();
    ASSERT_EQ(volumes.size(), before + 1);
    const auto& scan = volumes.back();
    EXPECT_EQ(scan->name, "Chest");
    EXPECT_NEAR(scan->GetLower(), 0.35, 0.001);
    EXPECT_NEAR(scan->GetUpper(), 0.49, 0.001);
    EXPECT_FALSE(scan->hidden);
    EXPECT_TRUE(volumes.front()->hidden);

    DrawFrame();
    const glm::dmat4 toScene = scene->GetVolumeTexture()->GetInverseModelMatrix();
    for (const auto& volume : volumes) {
        const glm::dvec4 corner = toScene * volume->GetInverseModelMatrix() * glm::dvec4(0, 0, 0, 1);
        EXPECT_NEAR(glm::distance(corner, {0, 0, 0, 1}), 0, 1e-4) << volume->name << " begins where the template does";
    }

    Import(Scan(), "Replace All Images");
    EXPECT_EQ(scene->GetVolumeTexture()->Count(), 1u);
    Import(Scan(), "Cancel Import");
    EXPECT_EQ(scene->GetVolumeTexture()->Count(), 1u);
}

TEST_F(PACSImportTest, TellsWhyNothingWasImported)
{
    Import(Scan(), "Append To Images");
    EXPECT_FALSE(box->IsHidden()) << "no body area is open";
    EXPECT_EQ(box->Form::GetText(), "Error");

    Open(Area);
    const size_t before = scene->GetVolumeTexture()->Count();
    SampleSeries colour = Scan(), broken = Scan();
    colour.isColour = true;
    broken.elements.push_back({DCM_PixelSpacing, ""});
    box->Hide();
    Import(colour, "Append To Images");
    EXPECT_EQ(box->Form::GetText(), "Import Error");
    Import(broken, "Append To Images");
    EXPECT_EQ(box->Form::GetText(), "Error");
    EXPECT_EQ(scene->GetVolumeTexture()->Count(), before);
}
