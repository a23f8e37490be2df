#include "knowledge/LogicEvaluators.h"

#include <algorithm>

namespace osmara {

// Each child of the clause stands for a structure or for another rule, by its id. Returns a function that tells whether
// all of them are involved, or at least one. Returns an empty function for other operators.
LogicEvaluator MakeBuiltInEvaluator(const LogicClause& clause)
{
    const bool needsAll = clause.operatorName == "AllInvolved", needsAny = clause.operatorName == "AnyInvolved";
    if (!needsAll && !needsAny)
        return {};
    std::vector<int32_t> childIds;
    for (const auto& child : clause.children)
        childIds.push_back(child->id);
    return [childIds, needsAll](const std::set<int32_t>& involved, const std::set<int32_t>& /*outputs*/) {
        const auto isInvolved = [&](int32_t id) { return involved.contains(id); };
        const size_t involvedCount = std::ranges::count_if(childIds, isInvolved);
        const size_t requiredCount = needsAll ? childIds.size() : 1;
        return involvedCount > 0 && involvedCount >= requiredCount;   // never true without children
    };
}

}
