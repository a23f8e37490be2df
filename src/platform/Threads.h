#pragma once

namespace osmara {

// 1, 2, 3 … in the order in which threads first ask. The main thread is 1: it asks before main begins. Unlike the
// system's numbers these are never used again.
int ThreadNumber();

}
