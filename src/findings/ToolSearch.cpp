#include "findings/ToolSearch.h"

#include "findings/DiagnosticForm.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/forms/ShownProgress.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/tasks/RunGuarded.h"
#include "gui/tasks/Workers.h"
#include "template/DataSynk.h"

#include <atomic>

namespace osmara {

namespace {

std::atomic<unsigned> latestWish = 0;

struct Job {
    ToolSearch search;
    std::shared_ptr<BodyArea> area;
    std::shared_ptr<const TemplateGeometry> opening;
    unsigned wish;

    bool IsWanted() const { return wish == latestWish && IsOpen(opening); }
};

void ShowFindings(const Job& job, std::vector<OverlapInfo> findings)
{
    PostToGuiThread("ToolSearch::OnIntersectionsReady", [job, findings = std::move(findings)] {
        const auto report = DiagnosticFormInstance.Get();
        if (report && job.IsWanted() && !findings.empty())
            report->SetFindings(findings);
    });
}

// A report that stays away must not be taken for "nothing is touched".
void Run(const Job& job)
{
    if (!job.IsWanted())
        return;
    if (job.search.hasTool && !HasDiagnosticInformation()) {
        ShowMessageBox("QEV Report", "The diagnostic information could not be loaded, so no report can be made.");
        return;
    }
    const ShownProgress progress(job.search.progressFormName, job.search.progressMessage);

    bool isComplete = false;
    RunGuarded(job.search.taskName, [&] {
        job.search.operation(*job.area, *progress->bar,
                             [&](std::vector<OverlapInfo> findings) { ShowFindings(job, std::move(findings)); });
        isComplete = true;
    });
    if (!isComplete && job.IsWanted())
        ShowMessageBox("QEV Report", "The search for touched structures failed, so no report can be made.");
}

unsigned WithdrawReport()
{
    const unsigned wish = ++latestWish;
    RunOnGuiThread("ToolSearch::HideReport", [] {
        if (const auto report = DiagnosticFormInstance.Get())
            report->Clear();
    });
    return wish;
}

}

unsigned StartSearch(ToolSearch search)
{
    const unsigned wish = WithdrawReport();
    if (const auto area = OpenArea())
        PostBackgroundOpenGLTask(search.taskName, [job = Job{search, area, area->GetGeometry(), wish}] { Run(job); });
    return wish;
}

void HideReport()
{
    WithdrawReport();
}

void HideReportOf(unsigned search)
{
    if (search == latestWish)
        WithdrawReport();
}

}
