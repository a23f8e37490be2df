#pragma once

#include "gl/tests/host/GLTest.h"
#include "gui/Projection.h"
#include "gui/tests/GuiTest.h"
#include "gui/tests/OffscreenGui.h"

namespace osmara {

// Draws the GUI over a scene of one colour.
class DrawingTest : public GLTest {
protected:
    void SetUp() override
    {
        GLTest::SetUp();
        Settings::GuiScalePercent = 100;
        Settings::TileCountX = Settings::TileCountY = 1;
        Settings::GuiOpacity = 255;
        UpdateWindowGeometry(256, 256);
        ASSERT_TRUE(LoadOffscreenFonts());
        InitGLState();
        root = MakeControl<TestRoot>();
        RootControl.Set(root);
    }

    void TearDown() override
    {
        EXPECT_TRUE(StopMouseInput(5000));
        CurrentPopup.Set(nullptr);
        Control::SetHoveredControl(nullptr);
        RootControl.Set(nullptr);
        root.reset();
        GLTest::TearDown();
    }

    void DrawOver(const Color& scene)
    {
        screen->Bind();
        screen->Clear(scene);
        DrawGuiFrame(*root);
    }

    std::shared_ptr<Control> AddBox(const std::shared_ptr<Control>& parent, int top, int left, int width, int height,
                                    const Color& color)
    {
        const auto box = MakeControl<Control>("box", top, left, width, height);
        box->fillBackground = true;
        box->backgroundColor = color;
        parent->AddChild(box);
        return box;
    }

    void ExpectNear(int x, int y, const Color& expected, const char* what = "")
    {
        const Color actual = screen->At(x, y);
        EXPECT_NEAR(actual.r, expected.r, 2) << what;
        EXPECT_NEAR(actual.g, expected.g, 2) << what;
        EXPECT_NEAR(actual.b, expected.b, 2) << what;
    }

    std::shared_ptr<TestRoot> root;
};

}
