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
#include <atomic>

namespace osmara {

ProgressBarControl::ProgressBarControl(String name) : Control(std::move(name)) {}

void ProgressBarControl::SetMessage(String message)
{
    width = GuiMetrics().GetTextWidth(message);
    StoreText(std::move(message));
}

// If the total is unknown, the bar moves by itself, a step every 10 milliseconds. If there are several such bars, they
// share these steps, so that each moves more slowly.
void ProgressBarControl::OnUpdate()
{
    constexpr int stepMs = 10;
    static std::atomic<int64_t> lastStepMs = 0;
    const int64_t nowMs = Milliseconds();
    int64_t previousStepMs = lastStepMs;
    const bool isDue = GetTotal() == 0 && nowMs - previousStepMs > stepMs;
    if (isDue && lastStepMs.compare_exchange_strong(previousStepMs, nowMs))   // no other bar was faster
        Increment();
}

// The blue part grows with the count. If the total is unknown, a blue part of a quarter of the bar runs to the right
// instead. What leaves the bar there appears again at the left.
void ProgressBarControl::Draw()
{
    RequestLowPriorityFrame();   // the bar is animated as long as it is shown
    const int barHeight = GuiMetrics().GetLineHeight();
    const double barWidth = width;
    const auto fillPart = [&](double start, double end) { FillBox(barWidth * start, 0, barWidth * end, barHeight); };

    SetGuiColor(Color::White);
    fillPart(0, 1);
    SetGuiColor(Color::DeepBlue);
    if (const int total = GetTotal()) {
        fillPart(0, double(GetCount()) / total);
    } else {
        const int startPercent = GetCount() % 100;
        constexpr int lengthPercent = 25;
        fillPart(startPercent / 100.0, std::min(startPercent + lengthPercent, 100) / 100.0);
        fillPart(0, std::max(startPercent + lengthPercent - 100, 0) / 100.0);
    }

    SetGuiColor(Color::Black);
    DrawOutline(width, barHeight);
    constexpr int gapToMessage = 5;
    if (GuiFont)
        GuiFont->DrawTextCentered(Color::White, width / 2, barHeight + gapToMessage, GetText());
}

// Each new form is a line further down and to the right than the one before. After 21 forms, the next one begins at the
// upper left again.
ProgressBarForm::ProgressBarForm(String name, int newTop, int newLeft)
    : Form(std::move(name), newTop, newLeft, 300, 2 * GuiMetrics().GetLineHeight() + 50, WithoutCloseBox),
      bar(MakeControl<ProgressBarControl>("Progress"))
{
    static std::atomic<unsigned> formCount = 0;
    const unsigned number = formCount++;
    const int linesFromMiddle = int(number % 21) - 10;
    top += linesFromMiddle * GuiMetrics().GetLineHeight();
    left += linesFromMiddle * GuiMetrics().GetLineHeight();
    layer = int(number) + 2;   // newer ones are in front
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

// Widens the form for a long message. If the message is longer than the window, the modulo leaves only the remainder,
// so that the form is never wider than the window.
void ProgressBarForm::SetMessage(String message)
{
    bar->SetMessage(std::move(message));
    constexpr int margins = 20;
    const int neededWidth = bar->width + margins, windowWidth = GuiWidth();
    width = std::max<int>(width, windowWidth > 0 ? neededWidth % windowWidth : neededWidth);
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
