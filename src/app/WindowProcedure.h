#pragma once

namespace osmara {

// Handles what happened to the window since the last call, at most 25 messages, so that a flood of them does not hold
// up the picture; and what is due by the clock.
void HandleMessages();

}
