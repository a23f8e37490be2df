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

    const float pageHeight = height - 0.35f, pageCentreY = -0.125f;   // leaves room for the buttons
    AddLabel({-0.025, pageCentreY, ContentOffset}, {1.35, pageHeight});
    AddScroller({0.675, pageCentreY, ContentOffset}, {0.05, pageHeight});
}

// The label shows the current page. It and the scroller share scrollPosition, from 0 at the top to 1 at the bottom.
void TextWindow3D::AddLabel(const glm::vec3& centre, const glm::vec2& size)
{
    label = MakeControl3D<BlockLabel3D>(this, Translation(centre));
    label->SetSize(size);
    label->colour.Set({0.1, 0.1, 0.1, 1});
    label->font = FontLibrary::Instance()->GetFont("Verdana", 24, 4);
    label->getScroll = [this] { return float(scrollPosition); };
    label->setScroll = [this](float position) { scrollPosition = std::clamp(position, 0.0f, 1.0f); };
    AddChild(label);
}

void TextWindow3D::AddScroller(const glm::vec3& centre, const glm::vec2& size)
{
    const auto scroller = MakeControl3D<Scroller3D>(this, Translation(centre));
    scroller->SetSize(size);
    const auto getScroll = [this] { return float(scrollPosition); };
    const auto setScroll = [this](float position, float /*change*/) { scrollPosition = position; };
    scroller->SetFunctions(getScroll, setScroll);
    AddChild(scroller);
}

// Shows a new page with this text. If the text is already on the last page, shows that page again instead, with the new
// check. `check` may be empty.
void TextWindow3D::SetText(const String& text, PageCheck check)
{
    const auto page = std::make_shared<const Page>(Page{text, std::move(check)});
    const MutexLock guard(pagesLock);
    const bool isOnLastPage = !pages.empty() && pages.back()->text == text;
    const bool isShownAlready = isOnLastPage && pageIndex + 1 == int(pages.size());
    if (isOnLastPage)
        pages.back() = page;
    else
        AppendPage(page);
    if (!isShownAlready)   // otherwise the wearer may be reading it, and this would scroll to the top
        ShowLastPage();
}

// Call this while pagesLock is held.
void TextWindow3D::ShowLastPage()
{
    pageIndex = int(pages.size()) - 1;
    UpdateLabel();
}

// Adds a page behind the one that is shown. As in a browser, this replaces the pages to which the wearer could turn
// forward. Also removes the oldest page if there are too many. Call this while pagesLock is held, and then
// ShowLastPage, which sets pageIndex to the new page.
void TextWindow3D::AppendPage(const PagePtr& page)
{
    constexpr size_t maxPages = 10;
    const auto pagesUntilShown = size_t(pageIndex + 1);   // 0 if there are no pages
    pages.resize(pagesUntilShown);
    pages.push_back(page);
    if (pages.size() > maxPages)
        pages.erase(pages.begin());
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

// Checks whether the page that is shown is outdated. If another page is shown afterwards, checks that one, too.
void TextWindow3D::OnFrame()
{
    PagePtr page = GetPage();
    while (page && page->check) {
        const std::optional<String> newWarning = page->check();   // without pagesLock
        const bool isStillShown = ApplyCheck(page, newWarning);
        if (isStillShown)
            return;
        page = GetPage();
    }
}

// Removes the page if it is outdated (nullopt), and otherwise updates the warning above it. Returns whether the page is
// still shown then.
bool TextWindow3D::ApplyCheck(const PagePtr& page, const std::optional<String>& newWarning)
{
    const MutexLock guard(pagesLock);
    const bool isStillShown = page == GetPageWhileLocked();   // another thread may have turned the page
    if (!isStillShown)
        return false;
    const bool isOutdated = !newWarning;
    if (isOutdated) {
        RemoveShownPage();
        return false;
    }
    if (*newWarning != warning)
        UpdateLabel(*newWarning);
    return true;
}

// Then shows the next page or, if it was the last one, the page before. Call this while pagesLock is held.
void TextWindow3D::RemoveShownPage()
{
    pages.erase(pages.begin() + pageIndex);
    const int lastPage = int(pages.size()) - 1;   // -1 if no page is left
    pageIndex = std::min(pageIndex, lastPage);
    UpdateLabel();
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
