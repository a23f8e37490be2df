// The part of SearchBox that searches all names, and shows the results as a page.

#include "search/SearchBox.h"

#include "gui/forms/ShownProgress.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/tasks/Workers.h"

#include <mutex>

namespace osmara {

// Runs on a thread of its own. Does nothing while another search is running.
static void SearchWithProgress(const String& text)
{
    static std::mutex runningSearch;   // locked during each search
    const std::unique_lock lock(runningSearch, std::try_to_lock);
    if (!lock.owns_lock())
        return;
    const ShownProgress progress("SearchProgressForm", "Searching Database...");
    ShowSearchResults(text);
}

void SearchBox::SearchAllNames()
{
    constexpr size_t minLength = 3;
    const String typed = GetText();
    if (typed.size() < minLength)
        return;
    RunDetachedTask("SearchBox::Submit", [typed] { SearchWithProgress(typed); });
    CloseList();
}

void ShowSearchResults(const String& text)
{
    const String page = MakeSearchPage(text, FindStructures(*StructureIndex::Current(), text));
    PostToGuiThread("HTMLForm::ShowText", [page, title = SearchPageTitle(text)] { SearchPageReady(page, title); });
}

}
