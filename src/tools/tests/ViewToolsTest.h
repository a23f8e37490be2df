#pragma once

#include "document/Features.h"
#include "document/tests/DocumentTest.h"
#include "gui/forms/ColorForm.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/widgets/Menu.h"
#include "template/OpenScene.h"
#include "template/tests/SceneTest.h"
#include "tools/ViewTools.h"
#include "tools/controls/OpacityForm.h"
#include "tools/imagesets/VolumeForm.h"
#include "tools/windowing/WindowingForm.h"
#include "volume/tests/TestVolumes.h"

namespace osmara {

// An open body area of 200 x 200 x 180 mm without scans, and the forms around it.
class ViewToolsTest : public SceneTest {
protected:
    void SetUp() override
    {
        SceneTest::SetUp();
        ASSERT_TRUE(LoadOffscreenFonts());
        Features = {};
        AddViewTools(Features);
        for (auto& [tool, row] : Features.forms) {
            row.form.Set(row.make());
            root->AddChild(row.form.Get());
        }
        area = Open(Area);
        GetVolumeSet()->ClearTextures();
    }

    void TearDown() override
    {
        RunGuiTasks();
        Features = {};
        area.reset();
        CurrentPopup.Set(nullptr);
        VolumeRenderFlag = UseObliqueFlag = false;
        RendererClip.Set({});
        for (AnyInstance* form :
             std::initializer_list<AnyInstance*>{&OpacityFormInstance, &WindowingFormInstance, &VolumeFormInstance,
                                                 &ColorFormInstance, &MessageBoxFormInstance})
            form->Clear();
        SceneTest::TearDown();
    }

    // The scan's value range is -1024 to 3071, but all its voxels have the same value.
    std::shared_ptr<BasicVolumeTexture> AddScan(const char* name, const glm::dvec3& extentMm = {200, 200, 180},
                                                const glm::dmat3& directions = glm::dmat3(1))
    {
        const auto scan = MakeVolume(name, glm::ivec3(extentMm / 10.0));
        scan->spacingMm = glm::dvec3(10);
        scan->minimum = -1024;
        scan->maximum = 3071;
        scan->SetImageMatrix(glm::dmat4(glm::transpose(directions)));
        GetVolumeSet()->AddTexture(scan, false);
        Settle();
        return scan;
    }

    void Settle()
    {
        for (int i = 0; i < 2; ++i) {
            root->Update();
            DrawFrame();
        }
    }

    template <class Kind = Control>
    std::shared_ptr<Kind> Find(const char* name) const
    {
        return std::dynamic_pointer_cast<Kind>(FindControl(root, name));
    }

    void Click(const std::shared_ptr<Control>& control)
    {
        control->PerformClick();
        Settle();
    }

    static std::shared_ptr<Control> FindItem(const std::shared_ptr<Control>& menu, const String& text)
    {
        if (menu)
            for (const auto& group : menu->GetChildren())
                for (const auto& item : group->GetChildren())
                    if (item->GetText().Trim() == text)
                        return item;
        return nullptr;
    }
    static void Choose(const std::shared_ptr<Control>& menu, const String& text)
    {
        const auto item = FindItem(menu, text);
        ASSERT_TRUE(item) << "no item " << text;
        item->PerformClick();
    }

    std::shared_ptr<BodyArea> area;
};

}
