#include "vr/kit/TextWindow3D.h"

#include "vr/kit/BlockLabel3D.h"
#include "vr/kit/Button3D.h"
#include "vr/kit/FontLibrary.h"
#include "vr/kit/Slider3D.h"

namespace osmara {

// Adds the two buttons, and below them the page with its scroller. Positions are relative to the middle of the window,
// and all lengths are in metres. They are meant for a window that is 1.5 m wide and 1.75 m high.
void TextWindow3D::BuildControls()
{
    constexpr int backPicture = 157, nextPicture = 158;
    AddPictureButton(*this, {-0.6, 0.725, ContentOffset}, backPicture, [this] { PreviousPage(); });
    AddPictureButton(*this, {-0.35, 0.725, ContentOffset}, nextPicture, [this] { NextPage(); });

    const float pageHeight = height - 0.35f, pageCentreY = -0.125f;
    const auto getScroll = [this] { return float(scrollPosition); };
    label = MakeControl3D<BlockLabel3D>(this, Translation({-0.025, pageCentreY, ContentOffset}));
    label->SetSize({1.35, pageHeight});
    label->colour.Set({0.1, 0.1, 0.1, 1});
    label->font = FontLibrary::Instance()->GetFont("Verdana", 24, 4);
    label->getScroll = getScroll;
    label->setScroll = [this](float position) { scrollPosition = std::clamp(position, 0.0f, 1.0f); };
    AddChild(label);

    const auto scroller = MakeControl3D<Scroller3D>(this, Translation({0.675, pageCentreY, ContentOffset}));
    scroller->SetSize({0.05, pageHeight});
    scroller->SetFunctions(getScroll, [this](float position, float) { scrollPosition = position; });
    AddChild(scroller);
}

// Adds a page behind the present one, which removes those that the wearer could turn forward to. If the text is already
// on the last page, shows that page again instead. `check` may be empty.
void TextWindow3D::SetText(const String& text, PageCheck check)
{
    const auto page = std::make_shared<const Page>(Page{text, std::move(check)});
    const MutexLock guard(pagesLock);
    const bool isOnLastPage = !pages.empty() && pages.back()->text == text;
    if (isOnLastPage) {
        pages.back() = page;   // with the new check
        const bool isShown = pageIndex + 1 == int(pages.size());
        if (isShown)
            return;
    } else {
        constexpr size_t maxPages = 10;
        pages.resize(size_t(pageIndex + 1));
        pages.push_back(page);
        if (pages.size() > maxPages)
            pages.erase(pages.begin());
    }
    pageIndex = int(pages.size()) - 1;
    UpdateLabel();
}

// Shows the page at pageIndex, or an empty one if there are no pages. Call this while pagesLock is held.
void TextWindow3D::UpdateLabel(const String& newWarning)
{
    warning = newWarning;
    const String heading = warning.empty() ? String() : warning + "\n\n";
    const PagePtr page = GetPageWhileLocked();
    label->SetText(heading + (page ? page->text : String()));
}

TextWindow3D::PagePtr TextWindow3D::GetPage() const
{
    const MutexLock guard(pagesLock);
    return GetPageWhileLocked();
}

// Removes the page that is shown if it is outdated, and otherwise updates the warning above it. The page that appears
// in place of a removed one may be outdated, too, so it is checked next.
void TextWindow3D::OnFrame()
{
    for (PagePtr page = GetPage(); page && page->check; page = GetPage()) {
        const std::optional<String> newWarning = page->check();   // not while the lock is held
        const MutexLock guard(pagesLock);
        const bool wasPageTurned = page != GetPageWhileLocked();   // by another thread, in the meantime
        if (wasPageTurned)
            continue;

        const bool isOutdated = !newWarning;
        if (!isOutdated) {
            if (*newWarning != warning)
                UpdateLabel(*newWarning);
            return;
        }
        pages.erase(pages.begin() + pageIndex);
        pageIndex = std::min(pageIndex, int(pages.size()) - 1);   // -1 if no page is left
        UpdateLabel();
    }
}

// Stays on the first or last page if there is none beyond it.
void TextWindow3D::TurnPages(int pageCount)
{
    const MutexLock guard(pagesLock);
    if (pages.empty())
        return;
    const int lastPage = int(pages.size()) - 1;
    pageIndex = std::clamp(pageIndex + pageCount, 0, lastPage);
    UpdateLabel();
}

void TextWindow3D::RemoveAllPages()
{
    const MutexLock guard(pagesLock);
    pages.clear();
    pageIndex = -1;
    UpdateLabel();
}

}
