#pragma once

#include "foundation/Relaxed.h"

namespace osmara {

// A case is one patient in one body area: the scene gives another number as soon as either has left. What was begun for
// one case, such as the reading of a file or a question to the user, must not reach the next.
inline Relaxed<int> CaseNumber{0};

}
