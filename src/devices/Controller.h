#pragma once

#include "platform/GamePads.h"

#include <boost/signals2/signal.hpp>
#include <glm/vec2.hpp>

#include <atomic>
#include <future>

namespace osmara {

// Looks at up to four game controllers every 10 ms (less often while there is none), on a thread of its own, which also
// sends the signals. They do not tell which controller it was.
class Controller {
public:
    enum ControllerButton : uint32_t {
        Up = 0x1,
        Down = 0x2,
        Left = 0x4,
        Right = 0x8,
        StartButton = 0x10,
        Back = 0x20,
        LeftStick = 0x40,
        RightStick = 0x80,   // pressed, or moved: the signal tells which
        LeftShoulder = 0x100,
        RightShoulder = 0x200,
        A = 0x1000,
        B = 0x2000,
        X = 0x4000,
        Y = 0x8000,
        LeftTrigger = 0x20000,
        RightTrigger = 0x40000
    };

    ~Controller();

    // 1 when a button went down, 0 when it went up. A trigger tells 0 to 1 when it changes, and in every pass while
    // held.
    boost::signals2::signal<void(ControllerButton, double)> ButtonSignal;
    // In every pass, also at rest. 1 is all the way, y grows upwards; a corner gives more than 1.
    boost::signals2::signal<void(ControllerButton, glm::dvec2)> StickSignal;

    // Main thread, once each. False when the thread still runs after that time.
    void Start();
    bool Stop(int milliseconds);

    void Report(const GamePads::States& states);   // one pass

private:
    void Poll();
    void Report(const PadState& now, const PadState& before);

    std::array<PadState, 4> previous;
    std::unique_ptr<GamePads> pads;
    std::atomic<bool> stopping = false;
    std::future<void> poller;
};

}
