#include "gui/forms/ProgressBarForm.h"

#include "foundation/DateTime.h"
#include "gl/text/Font.h"
#include "gui/Drawing.h"
#include "gui/HeadControl.h"
#include "gui/WindowGeometry.h"
#include "gui/layouts/Layouts.h"
#include "gui/tasks/FrameRequest.h"

#include <GL/glew.h>
#include <algorithm>
#include <array>
#include <atomic>

namespace osmara {

ProgressBarControl::ProgressBarControl(String name) : Control(std::move(name)) {}

void ProgressBarControl::SetMessage(String message)
{
    width = GuiMetrics().GetTextWidth(message);
    StoreText(std::move(message));
}

// Returns whether a bar that moves by itself may now move one step further. All such bars share one step every 10
// milliseconds: if there are several, each moves more slowly.
static bool ClaimNextStep()
{
    constexpr int stepMs = 10;
    static std::atomic<int64_t> lastStepMs = 0;
    const int64_t nowMs = Milliseconds();
    int64_t previousStepMs = lastStepMs;
    const bool isDue = nowMs - previousStepMs > stepMs;
    return isDue && lastStepMs.compare_exchange_strong(previousStepMs, nowMs);   // fails if another thread was faster
}

void ProgressBarControl::OnUpdate()
{
    const bool movesByItself = GetTotal() == 0;   // the total is unknown
    if (movesByItself && ClaimNextStep())
        Increment();
}

namespace {

// A part of the bar, from 0 at its left end to 1 at its right end.
struct BarPart {
    double start, end;
};

}

// The blue parts of a bar whose total is unknown. A quarter of the bar moves to the right with the count, and what
// leaves the bar there appears again at the left.
static std::array<BarPart, 2> MovingBarParts(int count)
{
    constexpr int lengthPercent = 25;
    const int startPercent = count % 100, endPercent = startPercent + lengthPercent;
    const BarPart moving{startPercent / 100.0, std::min(endPercent, 100) / 100.0};
    const BarPart reappearing{0, std::max(endPercent - 100, 0) / 100.0};
    return {moving, reappearing};
}

// Draws the bar with its message below. The blue part grows with the count, or moves if the total is unknown.
void ProgressBarControl::Draw()
{
    RequestLowPriorityFrame();   // the bar is animated as long as it is shown
    const int barHeight = GuiMetrics().GetLineHeight();
    const double barWidth = width;
    const auto fillPart = [&](const BarPart& part) {
        FillBox(barWidth * part.start, 0, barWidth * part.end, barHeight);
    };

    SetGuiColor(Color::White);
    fillPart({0, 1});
    SetGuiColor(Color::DeepBlue);
    if (const int total = GetTotal())
        fillPart({0, double(GetCount()) / total});
    else
        for (const BarPart& part : MovingBarParts(GetCount()))
            fillPart(part);

    SetGuiColor(Color::Black);
    DrawOutline(width, barHeight);
    constexpr int gapToMessage = 5;
    if (GuiFont)
        GuiFont->DrawTextCentered(Color::White, width / 2, barHeight + gapToMessage, GetText());
}

// Several jobs may run at once, so each new form is a text line further down and to the right than the one before.
// After 21 forms, the next one begins at the upper left again. Returns the distance from the middle of this diagonal.
static int DiagonalOffset(unsigned formNumber)
{
    constexpr int positionCount = 21;
    const int linesFromMiddle = int(formNumber % positionCount) - positionCount / 2;
    return linesFromMiddle * GuiMetrics().GetLineHeight();
}

ProgressBarForm::ProgressBarForm(String name, int newTop, int newLeft)
    : Form(std::move(name), newTop, newLeft, 300, 2 * GuiMetrics().GetLineHeight() + 50, WithoutCloseBox),
      bar(MakeControl<ProgressBarControl>("Progress"))
{
    static std::atomic<unsigned> formCount = 0;
    const unsigned formNumber = formCount++;
    top += DiagonalOffset(formNumber);
    left += DiagonalOffset(formNumber);
    constexpr int lowestLayer = 2;   // in front of all ordinary forms, which are in layer 0
    layer = int(formNumber) + lowestLayer;
    StoreText("Loading, Please Wait...");
}

void ProgressBarForm::Connect()
{
    Form::Connect();
    const auto layout = MakeControl<VerticalLayout>();
    layout->AddContent(MakeControl<StretchFullLayout>(bar));
    SetContent(layout);
}

void ProgressBarForm::Start(int total)
{
    bar->SetTotal(total);
    bar->ResetCount();
    Show(true);
}

void ProgressBarForm::Step()
{
    bar->Increment();
}

// If the message is longer than the window, only the remainder of the division counts, so that the form still fits.
static int FitIntoWindow(int neededWidth)
{
    const int windowWidth = GuiWidth();
    return windowWidth > 0 ? neededWidth % windowWidth : neededWidth;
}

// Widens the form for a long message, and never makes it narrower.
void ProgressBarForm::SetMessage(String message)
{
    bar->SetMessage(std::move(message));   // also makes the bar as wide as the message
    width = std::max<int>(width, FitIntoWindow(bar->width + 2 * margin));
    Relayout();
}

// Moves the form from its parent to the root, so that it can be in front of all other forms. With two parents it would
// be drawn twice.
void ProgressBarForm::Show(bool raise)
{
    const auto root = RootControl.Get();
    const auto self = shared_from_this();
    if (root && !root->HasChild(self)) {
        const auto path = root->GetPathTo(self);   // the form itself, its parent and so on
        const bool hasParent = path.size() > 1;
        if (hasParent)
            path[1]->RemoveChild(self);
        root->AddChild(self);
    }
    Form::Show(raise);
}

}
