#include "gui/Button.h"
#include "gui/CheckBox.h"
#include "gui/ControlGroup.h"
#include "gui/GuiTaskQueue.h"
#include "gui/Label.h"
#include "gui/Menu.h"
#include "gui/ScrollingControl.h"
#include "gui/Slider.h"
#include "gui/tests/DrawingTest.h"

#include <thread>

namespace osmara {

using ThreadsTest = DrawingTest;

static void Post(unsigned number, int x, int y, unsigned flags)
{
    WindowMessage message;
    message.number = number;
    message.wParam = flags;
    message.lParam = uint32_t(x) | uint32_t(y) << 16;
    PostMouseMessage(message);
}

// Frames, handlers and a worker that rebuilds a list, all at once. A build with a sanitizer sees what goes wrong.
TEST_F(ThreadsTest, FramesHandlersAndWorkersGoTogether)
{
    const auto list = MakeControl<ScrollingControl>("list", 0, 0, 0, 0);
    const auto rows = MakeControl<VerticalControlGroup>("rows", 0, 0, 0, 0, false);
    list->SetContent(rows);
    list->SetBounds(0, 0, 150, 200);
    root->AddChild(list);

    static float value = 0;
    const auto slider = MakeControl<Slider>("slider", 0, 160, 90, 16, true);
    slider->Bind(&value, 0, 0, 10);
    const auto box = MakeControl<CheckBox>("box", 30, 160, nullptr, false, true);
    const auto label = MakeControl<Label>("label", 60, 160, 90, "text", 0);
    label->SetTooltip("tooltip");
    const auto button = MakeControl<Button>("button", 90, 160, "button");
    button->contextMenu = MakeControl<Menu>();
    button->contextMenu->AddItem("item", [label] { label->SetText("chosen"); });
    button->clicked.connect([this](const std::shared_ptr<Button>& sender) {
        sender->SetHidden(!sender->hidden);
        PostToGuiThread("shows", [sender] { sender->Show(true); });
        root->PushVisibility();
        root->PopVisibility();
    });
    for (const std::shared_ptr<Control>& control :
         std::initializer_list<std::shared_ptr<Control>>{slider, box, label, button})
        root->AddChild(control);

    std::atomic<bool> stop{false};
    std::thread worker([&] {
        for (int round = 0; !stop; ++round) {
            const ControlGroup::Batch batch(rows);
            rows->ClearChildren();
            for (int i = 0; i < 30; ++i)
                rows->Add(MakeControl<Label>("row", 0, 0, 100, "row " + String(i), 0));
            label->SetText("round " + String(round) + " of many");
            slider->SetPosition(float(round % 10) / 10, true);
            PostToGuiThreadUnique("lays out", [list] { list->Relayout(); });
        }
    });
    for (int frame = 0; frame < 60; ++frame) {
        const int x = frame * 37 % 256, y = frame * 53 % 200;
        Post(Message::MouseMove, x, y, 0);
        for (const auto& [down, up, flag] : {std::tuple{Message::LeftDown, Message::LeftUp, MouseFlag::Left},
                                             {Message::RightDown, Message::RightUp, MouseFlag::Right}}) {
            Post(down, x, y, flag);
            Post(Message::MouseMove, x + 3, y, frame % 3 ? flag : 0);
            Post(up, x + 3, y, 0);
        }
        Post(Message::MouseWheel, 20, 20, (frame % 2 ? 120u : uint32_t(-120)) << 16);
        DrawOver(Color::Blue);
        DeleteReleasedNames();
    }
    stop = true;
    worker.join();
    EXPECT_EQ(rows->GetChildren().size(), 30u);
}

TEST_F(ThreadsTest, TheEndWaitsForARunningHandler)
{
    const auto button = MakeControl<Button>("button", 0, 0, "button");
    Semaphore started, mayEnd;
    std::atomic<bool> ended{false};
    button->clicked.connect([&](auto) {
        started.Release();
        mayEnd.Wait(5000);
        ended = true;
    });
    root->AddChild(button);
    Post(Message::LeftDown, 5, 5, MouseFlag::Left);
    Post(Message::LeftUp, 5, 5, 0);
    ASSERT_TRUE(started.Wait(5000));
    EXPECT_FALSE(StopMouseInput(10)) << "a handler that hangs must not hold up the program's end";
    mayEnd.Release();
    EXPECT_TRUE(StopMouseInput(5000));
    EXPECT_TRUE(ended);
}

}
