#include "views/SettingsBindings.h"

#include "gui/tasks/GuiTaskQueue.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/Slider.h"

#include <gtest/gtest.h>

#include <thread>

namespace osmara {

TEST(SettingsBindings, UpdateDoesNotOverwriteTheUsersChange)
{
    ASSERT_TRUE(IsGuiThread());
    const auto slider = MakeControl<Slider>("Slider", 0, 0, 100, 10, true);
    const auto box = MakeControl<CheckBox>("Box", 0, 0, nullptr, false, false);
    SettingsBindings bindings;
    bindings.Bind(slider, &CurrentDrawSettings::Magnify2DX, 1, 0, 2);
    bindings.Bind(box, &CurrentDrawSettings::LinkStretches);
    CurrentDrawSettings& settings = *DrawSettings();

    std::thread([&] { slider->SetPosition(0.75f, true); }).join();
    settings.Magnify2DX = 0.25f;
    bindings.Update();
    EXPECT_EQ(slider->GetValue(), 1.5f);
    RunGuiTasks();
    EXPECT_EQ(settings.Magnify2DX, 1.5f);

    box->Check(true);
    bindings.Update();
    EXPECT_TRUE(settings.LinkStretches);

    box->Uncheck(true);
    settings.LinkStretches = true;   // in the same frame, as when the user clicks two modes of which only one can be on
    bindings.Update();
    EXPECT_TRUE(box->GetState());

    settings.Reset(0, 0);
    bindings.Update();
    EXPECT_EQ(slider->GetValue(), 1);
    EXPECT_FALSE(box->GetState());
}

}
