#pragma once

#include "vr/kit/Interaction3D.h"

namespace osmara {

struct InputResult {
    bool consumed = false;   // by a handler
    std::vector<HapticPulse> pulses;
};

// Hands one look at all devices to the widgets. The time is that of Milliseconds(). One thread at a time.
InputResult RunInputPass(const TrackedDevices& devices, int64_t now);

}
