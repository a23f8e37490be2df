#include "structures/ReportLookup.h"

#include "foundation/Mutex.h"

namespace osmara {

static Mutex knowledgeLock;   // guards known
static std::shared_ptr<const ReportLookup> known = std::make_shared<const ReportLookup>();

void SetReportLookup(ReportLookup knowledge)
{
    auto replaced = std::make_shared<const ReportLookup>(std::move(knowledge));
    MutexLock guard(knowledgeLock);
    known.swap(replaced);
}

std::shared_ptr<const ReportLookup> GetReportLookup()
{
    MutexLock guard(knowledgeLock);
    return known;
}

}
