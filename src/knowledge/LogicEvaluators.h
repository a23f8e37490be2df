#pragma once

#include "knowledge/Intelligence.h"

namespace osmara {

// Returns the evaluator of the clause, if its operator is one of these:
//     "AnyInvolved"   true if at least one child of the clause is involved
//     "AllInvolved"   true if the clause has children, and all of them are involved
// Otherwise the result is empty. Files may contain other operators, such as "And", but their meaning is unknown.
LogicEvaluator MakeBuiltInEvaluator(const LogicClause& clause);

}
