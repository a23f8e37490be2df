#pragma once

#include "knowledge/Intelligence.h"

namespace osmara {

// The operators that the program knows by itself, bound to the ids of the clause's children:
//     "AnyInvolved"   one of them is in the working set
//     "AllInvolved"   there are some, and all are
// Empty for every other name: what a delivered file means by "And" or "Any" is not ours to guess.
LogicEvaluator BindEvaluator(const LogicClause& clause);

}
