// Measures how the times of the GUI grow with its lists: compares 5,000 rows of five controls each with 500.
#include "bench/Bench.h"
#include "gl/tests/host/OffscreenGL.h"
#include "gui/ControlGroup.h"
#include "gui/HeadControl.h"
#include "gui/Projection.h"
#include "gui/input/MouseInput.h"
#include "gui/layouts/ScrollingControl.h"
#include "gui/tests/OffscreenGui.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/Label.h"
#include "gui/widgets/Slider.h"

#include <GL/glew.h>

using namespace osmara;

static void Fill(const std::shared_ptr<ControlGroup>& list, int rows)
{
    const ControlGroup::LayoutPause batch(list);
    for (int i = 0; i < rows; ++i) {
        const auto row = MakeControl<HorizontalControlGroup>("row", 0, 0, 0, 0, true);
        const ControlGroup::LayoutPause rowBatch(row);
        row->Add(MakeControl<CheckBox>("box", 0, 0, nullptr, false, true));
        row->Add(MakeControl<Label>("name", 0, 0, 150, "Study " + String(i), 0));
        row->Add(MakeControl<Label>("date", 0, 0, 80, "2025-01-31", 0));
        row->Add(MakeControl<Button>("open", 0, 0, "Open"));
        list->Add(row);
    }
}

// In seconds.
struct Times {
    double fill, draw, find;
};

static double SecondsToFill(const std::shared_ptr<ControlGroup>& list, int rows)
{
    const auto fillAgain = [&] {
        list->ClearChildren();
        Fill(list, rows);
    };
    return Seconds(fillAgain, 3);
}

static double SecondsToDraw(BareRoot& root)
{
    const auto drawFrame = [&] {
        root.BeginGuiFrame();
        root.Render();
        root.EndGuiFrame();
        glFinish();
    };
    drawFrame();   // the first frame takes longer
    return Seconds(drawFrame, 20);
}

// Returns the time for finding out which control is at this point.
static double SecondsToFindControl(BareRoot& root, int x, int y)
{
    constexpr int searches = 100;
    const auto search = [&] {
        for (int i = 0; i < searches; ++i)
            root.GetControlAt(MouseEventArgs(x, y));
    };
    return Seconds(search) / searches;
}

static Times MeasureList(int rows)
{
    const auto root = MakeControl<BareRoot>();
    RootControl.Set(root);
    const auto scrolling = MakeControl<ScrollingControl>("list", 0, 0, 0, 0);
    const auto list = MakeControl<VerticalControlGroup>("rows", 0, 0, 0, 0, false);
    root->AddChild(scrolling);
    scrolling->SetContent(list);

    Times times;
    times.fill = SecondsToFill(list, rows);
    scrolling->SetBounds(0, 0, 600, 600);
    scrolling->verticalScrollbar->SetPosition(1, false);   // scrolls to the last row
    times.draw = SecondsToDraw(*root);
    times.find = SecondsToFindControl(*root, 200, 590);   // in the last row
    RootControl.Set(nullptr);
    return times;
}

int main()
{
    StartOffscreenGui(800, 700);
    const OffscreenScreen screen(800, 700);
    InitGLState();

    const Times few = MeasureList(500), many = MeasureList(5000);
    Report("drawing a list of 5,000 rows, against 500", many.draw / few.draw, 1.5);
    Report("filling it", many.fill / few.fill, 15);
    Report("finding the control under the pointer", many.find / few.find, 12);
    Report("the same, in milliseconds", many.find * 1000, 0.5);
    StopMouseInput(1000);   // the root controls have started its thread
}
