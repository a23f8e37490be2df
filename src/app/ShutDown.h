#pragma once

namespace osmara {

// Ends everything that runs, then lets go of everything that is left, in the one order in which nobody misses what is gone.
// When a thread does not end in time, the process leaves here, with code 0.
void ShutDown();

}
