#include "knowledge/LogicEvaluators.h"

#include <algorithm>

namespace osmara {

LogicEvaluator BindEvaluator(const LogicClause& clause)
{
    const bool needsAll = clause.operatorName == "AllInvolved";
    if (!needsAll && clause.operatorName != "AnyInvolved")
        return {};
    std::vector<int32_t> ids;
    for (const auto& child : clause.children)
        ids.push_back(child->id);
    return [ids, needsAll](const std::set<int32_t>& involved, const std::set<int32_t>&) {
        const size_t count = std::ranges::count_if(ids, [&](int32_t id) { return involved.contains(id); });
        return count > 0 && (!needsAll || count == ids.size());
    };
}

}
