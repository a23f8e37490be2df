#pragma once

namespace osmara {

// Ends everything that runs, then lets go of everything that is left, in the one order in which nobody misses what is
// gone. When a thread does not end in time, the process leaves here, with code 0.
void ShutDown();

// What waits to be written comes first, since a headset's runtime may hang. Main thread.
void LeaveHeadset();

// The first half of it, which needs no display: the threads end, the alignment is written, what was received is
// deleted. False when a thread did not end in time. Any thread.
bool StopWork();

}
