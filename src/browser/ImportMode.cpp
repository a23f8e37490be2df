#include "browser/ImportMode.h"

#include "browser/Scene.h"
#include "gui/forms/MessageBoxForm.h"

#include <utility>
#include <vector>

namespace osmara {

struct ImportMode::Turn {
    const SceneTicket ticket;
    std::vector<std::function<void()>> followers;

    ~Turn()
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
        former->followers.clear();
    turn = std::make_shared<Turn>();
    Turn::next = turn;
}

ImportMode ImportMode::AsAppended() const
{
    ImportMode appended = *this;
    appended.kind = Append;
    return appended;
}

bool ImportMode::IsKeptWaiting(const std::function<void()>& import) const
{
    const auto next = Turn::next.lock();
    if (kind == Replace || !next || next == turn || !next->ticket.IsValid())
        return false;
    next->followers.push_back(import);
    return true;
}

void ImportMode::Begin() const
{
    if (!turn || turn != Turn::next.lock())
        return;
    Turn::next.reset();
    for (const auto& import : std::exchange(turn->followers, {}))
        import();
}

}
