#include "browser/ImportMode.h"

#include "browser/Scene.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/forms/ShownProgress.h"

#include <optional>
#include <utility>
#include <vector>

namespace osmara {

struct ImportMode::Turn {
    const SceneTicket ticket;
    std::vector<std::function<void()>> followers;
    std::optional<ShownProgress> progress;   // while there are any: it may be a form that the user has forgotten

    std::vector<std::function<void()>> TakeFollowers()
    {
        progress.reset();
        return std::exchange(followers, {});
    }

    ~Turn()   // on any thread
    {
        if (!followers.empty() && ticket.IsValid())
            ShowMessageBox("Load Notification", "The images of the scene were not replaced. So what was to be appended "
                                                "to the new ones is not imported either.");
    }

    static inline std::weak_ptr<Turn> next;   // until it begins
};

void ImportMode::GoFirst()
{
    const auto former = Turn::next.lock();
    if (turn && turn == former)
        return;
    if (former)
        former->TakeFollowers();
    turn = std::make_shared<Turn>();
    Turn::next = turn;
}

ImportMode ImportMode::AsAppended() const
{
    ImportMode appended = *this;
    appended.kind = Append;
    return appended;
}

bool ImportMode::IsKeptWaiting(const std::function<void()>& import)
{
    const auto next = Turn::next.lock();
    if (kind == Replace || !mayWait || !next || next == turn || !next->ticket.IsValid()) {
        mayWait = false;
        return false;
    }
    next->followers.push_back(import);
    if (!next->progress)
        next->progress.emplace("FollowersProgressBarForm", "Waiting for the images that are to replace the scene's...");
    return true;
}

void ImportMode::Begin() const
{
    if (!turn || turn != Turn::next.lock())
        return;
    Turn::next.reset();
    for (const auto& import : turn->TakeFollowers())
        import();
}

}
