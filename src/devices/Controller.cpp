#include "devices/Controller.h"

#include "foundation/Thread.h"

#include <glm/geometric.hpp>

#include <algorithm>
#include <thread>

namespace osmara {

namespace {

constexpr std::chrono::milliseconds PollInterval(10), IntervalWithoutPads(100);
constexpr double Full = 32767, LeftDeadZone = 7849 / Full, RightDeadZone = 8689 / Full;
constexpr int HeldTrigger = 30;   // a trigger counts as held above this value; its range is 0 to 255

// A stick never rests exactly in the middle. So positions in the dead zone around the middle become 0, and the range
// from its edge to the end of an axis becomes 0 to 1. x and y are from -32768 to 32767.
glm::dvec2 RemoveDeadZone(int x, int y, double deadZoneRadius)
{
    const glm::dvec2 position(x / Full, y / Full);
    const double distance = glm::length(position);
    if (distance < deadZoneRadius)
        return glm::dvec2(0);
    const glm::dvec2 direction = position / distance;
    return direction * ((distance - deadZoneRadius) / (1 - deadZoneRadius));
}

}

Controller::~Controller()
{
    stopping = true;
    if (poller.valid())   // false if Start was never called
        poller.wait();
}

void Controller::Start()
{
    pads = std::make_unique<GamePads>();
    poller = StartThread([this] { Poll(); });
}

// Returns false if the thread does not end in time. It may then still use `pads`.
bool Controller::Stop(int milliseconds)
{
    stopping = true;
    const bool wasStarted = poller.valid();
    if (wasStarted && poller.wait_for(std::chrono::milliseconds(milliseconds)) != std::future_status::ready)
        return false;
    pads.reset();
    return true;
}

// The thread's function.
void Controller::Poll()
{
    while (!stopping) {
        const GamePads::States states = pads->Read();
        Report(states);
        const bool hasPad = std::ranges::any_of(states, &std::optional<PadState>::has_value);
        std::this_thread::sleep_for(hasPad ? PollInterval : IntervalWithoutPads);
    }
}

// Sends the signals for one reading of all controllers. An unplugged one sends nothing, not even that its buttons are
// released. If it is plugged in again, buttons that are held then count as newly pressed.
void Controller::Report(const GamePads::States& states)
{
    for (size_t index = 0; index < states.size(); ++index) {
        if (states[index])
            Report(*states[index], previous[index]);
        previous[index] = states[index].value_or(PadState());
    }
}

// A button is reported when it changes, a trigger also as long as it is held, and a stick always.
void Controller::Report(const PadState& now, const PadState& before)
{
    const uint32_t changedButtons = now.buttons ^ before.buttons;
    for (uint32_t button = Up; button <= Y; button <<= 1)   // the buttons are bits; triggers follow after Y
        if (changedButtons & button) {
            const bool isPressed = now.buttons & button;
            ButtonSignal(ControllerButton(button), isPressed ? 1 : 0);
        }

    const auto reportTrigger = [this](ControllerButton trigger, uint8_t position, uint8_t formerPosition) {
        constexpr double fullyPressed = 255;
        if (position != formerPosition || formerPosition > HeldTrigger)   // has moved, or is still held
            ButtonSignal(trigger, position / fullyPressed);
    };
    reportTrigger(LeftTrigger, now.leftTrigger, before.leftTrigger);
    reportTrigger(RightTrigger, now.rightTrigger, before.rightTrigger);

    StickSignal(LeftStick, RemoveDeadZone(now.leftX, now.leftY, LeftDeadZone));
    StickSignal(RightStick, RemoveDeadZone(now.rightX, now.rightY, RightDeadZone));
}

}
