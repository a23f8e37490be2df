#include "structures/ReportLookup.h"

#include "foundation/Mutex.h"

namespace osmara {

static Mutex reportLookupLock;   // guards currentLookup
static std::shared_ptr<const ReportLookup> currentLookup = std::make_shared<const ReportLookup>();

void SetReportLookup(ReportLookup newLookup)
{
    auto lookup = std::make_shared<const ReportLookup>(std::move(newLookup));
    MutexLock guard(reportLookupLock);
    currentLookup.swap(lookup);
}

std::shared_ptr<const ReportLookup> GetReportLookup()
{
    MutexLock guard(reportLookupLock);
    return currentLookup;
}

}
