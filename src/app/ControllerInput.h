#pragma once

#include "devices/Controller.h"

namespace osmara {

// What a game controller does to the scene. Its poller calls these on a thread of its own, a hundred times a second.
void OnControllerButton(Controller::ControllerButton button, double value);       // 0 for a release
void OnControllerStick(Controller::ControllerButton stick, double x, double y);   // -1 to 1, y upwards

void StartController(Controller& controller);   // with these two; main thread

}
