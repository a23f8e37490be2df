#include "app/ControllerInput.h"

#include "document/Features.h"
#include "gl/view/Camera.h"
#include "gl/view/DrawSettings.h"
#include "gui/forms/Form.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "template/ChangeSettings.h"
#include "template/DataSynk.h"
#include "volume/RendererState.h"

#include <algorithm>
#include <cmath>

namespace osmara {
namespace {

// A click on a stick changes what it does.
Relaxed<bool> LeftStickRotatesSlice{false}, RightStickMovesView{false};

void WithBodyArea(void (BodyArea::*action)())
{
    RunOnGuiThread("ControllerInput::WithBodyArea", [action] {
        const auto scene = DataSynkInstance.Get();
        if (const auto area = scene ? scene->GetBodyArea() : nullptr)
            (*area.*action)();
    });
}

double SliceRotation(double x, double y)
{
    return x == 0 ? (y < 0 ? 180 : 0) : 90 - glm::degrees(std::atan2(y, x));
}

}

void OnControllerButton(int button, double value)
{
    if (!(value > 0.5))
        return;
    switch (button) {
    case ControllerButton::Up: WithBodyArea(&BodyArea::SliceUp); break;
    case ControllerButton::Down: WithBodyArea(&BodyArea::SliceDown); break;
    case ControllerButton::Back: WithBodyArea(&BodyArea::ResetView); break;
    case ControllerButton::Start:
        if (const auto form = std::dynamic_pointer_cast<Form>(FindForm(ToolForm::KeyAlign)))
            form->ToggleVisible(true);
        break;
    case ControllerButton::LeftStick: LeftStickRotatesSlice = !LeftStickRotatesSlice; break;
    case ControllerButton::RightStick: RightStickMovesView = !RightStickMovesView; break;
    case ControllerButton::A: ChangeSettings([](auto& settings) { settings.Show2DView = !settings.Show2DView; }); break;
    case ControllerButton::B: ChangeSettings([](auto& settings) { settings.Show3DView = !settings.Show3DView; }); break;
    case ControllerButton::X: VolumeRenderFlag = !VolumeRenderFlag; break;
    }
}

void OnControllerStick(int stick, double x, double y)
{
    constexpr double speed = 2.5;   // pixels of a mouse drag at full deflection
    const double dx = speed * x, dy = speed * y;
    const auto camera = CameraMap.FindOrMake("MainView");
    if (stick == ControllerButton::LeftStick && LeftStickRotatesSlice)
        ChangeSettings([roll = SliceRotation(x, y)](auto& settings) { settings.ViewRoll = roll; });
    else if (stick == ControllerButton::LeftStick)
        camera->Drag(dx, -dy);
    else if (stick == ControllerButton::RightStick && RightStickMovesView)
        ChangeSettings([dx, dy](auto& settings) {
            settings.ViewOffsetX += dx;
            settings.ViewOffsetY -= dy;
        });
    else if (stick == ControllerButton::RightStick)
        camera->Drag(dx, -dy, Camera::DragMode::Pan);
}

}
