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

// If the total is unknown, the bar moves by itself, a step every 10 milliseconds. All such bars share the time of the
// last step, so that each moves more slowly if there are several.
void ProgressBarControl::OnUpdate()
{
    constexpr int stepMs = 10;
    static std::atomic<int64_t> lastStepMs = 0;
    const int64_t nowMs = Milliseconds();
    int64_t previousStepMs = lastStepMs;
    const bool isDue = GetTotal() == 0 && nowMs - previousStepMs > stepMs;
    // This exchange fails if another thread has made a step since lastStepMs was read.
    if (isDue && lastStepMs.compare_exchange_strong(previousStepMs, nowMs))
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

// Each new form is a text line further down and to the right than the one before, because several jobs may run at once.
// The given position is in the middle of this diagonal.
ProgressBarForm::ProgressBarForm(String name, int newTop, int newLeft)
    : Form(std::move(name), newTop, newLeft, 300, 2 * GuiMetrics().GetLineHeight() + 50, WithoutCloseBox),
      bar(MakeControl<ProgressBarControl>("Progress"))
{
    static std::atomic<unsigned> formCount = 0;
    const unsigned number = formCount++;
    constexpr int positionCount = 21;   // after these, the next form begins at the upper left again
    const int linesFromMiddle = int(number % positionCount) - positionCount / 2;
    top += linesFromMiddle * GuiMetrics().GetLineHeight();
    left += linesFromMiddle * GuiMetrics().GetLineHeight();
    constexpr int lowestLayer = 2;   // in front of all ordinary forms, which are in layer 0
    layer = int(number) + lowestLayer;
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

// Widens the form for a long message, and never makes it narrower. If the message is longer than the window, only the
// remainder of the division counts, so that the form still fits into the window.
void ProgressBarForm::SetMessage(String message)
{
    bar->SetMessage(std::move(message));   // also makes the bar as wide as the message
    const int neededWidth = bar->width + 2 * margin, windowWidth = GuiWidth();
    const bool hasWindow = windowWidth > 0;
    width = std::max<int>(width, hasWindow ? neededWidth % windowWidth : neededWidth);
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
