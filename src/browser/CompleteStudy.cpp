#include "browser/CompleteStudy.h"

#include "browser/Scene.h"
#include "dicom/DicomDirectory.h"
#include "dicom/ImportDicomPatient.h"
#include "dicom/ImportDicomStudy.h"
#include "foundation/DateTime.h"
#include "foundation/StopFlag.h"
#include "gui/forms/ShownProgress.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/tasks/LatestJob.h"

#include <thread>

namespace osmara {

namespace {

using Reading = DicomDirectory::Reading;

// Null for a study that has outlived its list, and so gets no more files.
std::shared_ptr<DicomDirectory> FindList(const ImportDicomStudy& study)
{
    const auto patient = study.GetParent();
    return patient ? patient->GetParent() : nullptr;
}

bool MayGrow(const ImportDicomStudy& study, const DicomDirectory& list)
{
    constexpr int64_t longestPauseMs = 2000;
    const bool isArriving = list.reading == Reading::Arriving && Milliseconds() - study.lastFileMs < longestPauseMs;
    return list.reading == Reading::Going || isArriving;
}

}

bool WaitUntilComplete(const ImportDicomStudy& study)
{
    const auto list = FindList(study);
    while (list && MayGrow(study, *list) && !IsStopped())
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return (!list || list->reading != Reading::BrokenOff) && !IsStopped();
}

void EndArrivals(DicomDirectory& list)
{
    for (const auto& patient : list.GetPatients())
        for (const auto& study : patient->GetChildren())
            if (list.reading == Reading::Arriving && MayGrow(*study, list))
                list.reading = Reading::BrokenOff;
}

void RunWhenComplete(const std::shared_ptr<ImportDicomStudy>& study, std::function<void()> task)
{
    static LatestJob waiting;
    const StopFlag isReplaced = waiting.Begin();
    const auto list = FindList(*study);
    if (!list || !MayGrow(*study, *list) || !OpenSceneVolumes())
        return task();
    const StopFlag isOver = [isReplaced, ticket = SceneTicket()] { return isReplaced() || !ticket.IsValid(); };
    RunDetachedTask("RunWhenComplete", [=] {   // holding the list: cleared meanwhile, it still tells
        const StopScope scope(isOver);
        const ShownProgress progress("CompleteProgressBarForm", "Waiting for the rest of the study...");
        if (list && WaitUntilComplete(*study))
            PostToGuiThread("RunWhenComplete", [=] {
                if (!isOver())
                    task();
            });
    });
}

}
