#include "app/ControllerInput.h"

#include "gl/view/Camera.h"
#include "gl/view/DrawSettings.h"

#include <gtest/gtest.h>

using namespace osmara;

TEST(ControllerInput, SticksTurnAndMove)
{
    const auto settings = DrawSettings();
    const auto camera = CameraMap.FindOrMake("MainView");
    const CameraPose before = camera->Pose();
    OnControllerStick(Controller::LeftStick, 1, 0.5);
    EXPECT_DOUBLE_EQ(camera->Pose().Yaw, before.Yaw + 1.25);
    EXPECT_DOUBLE_EQ(camera->Pose().Pitch, before.Pitch - 0.625);
    for (int i = 0; i < 500; ++i)
        OnControllerStick(Controller::RightStick, 0, -1);
    EXPECT_EQ(camera->Pose().PanY, -1024);
    camera->Reset();

    OnControllerButton(Controller::LeftStick, 1);
    const struct {
        double x, y, degrees;
    } directions[] = {{1, 0, 90}, {0, -1, 180}, {-1, 0, -90}, {-1, -1, -135}, {0, 0, 0}};
    for (const auto& d : directions) {
        OnControllerStick(Controller::LeftStick, d.x, d.y);
        EXPECT_DOUBLE_EQ(settings->ViewRoll, d.degrees);
    }
    OnControllerButton(Controller::LeftStick, 1);

    const bool shown = settings->Show2DView;
    OnControllerButton(Controller::A, 1);
    OnControllerButton(Controller::A, 0);
    EXPECT_NE(settings->Show2DView, shown);
    settings->Show2DView = shown;
}
