#pragma once

namespace osmara {

// What a game controller does to the scene. Its poller calls these on a thread of its own, with XInput's numbers.
namespace ControllerButton {
inline constexpr int Up = 1, Down = 2, Start = 16, Back = 32, LeftStick = 64, RightStick = 128, A = 4096, B = 8192, X = 16384;
}

void OnControllerButton(int button, double value);        // 0 for a release
void OnControllerStick(int stick, double x, double y);    // -1 to 1, y upwards

}
