#include "developer/MatrixForm.h"

#include "gui/layouts/Layouts.h"
#include "gui/layouts/Spacer.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/TextBox.h"

namespace osmara {

// The boxes are in the order of the numbers: column after column.
MatrixForm::MatrixForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, WithoutCloseBox),
      identityButton(MakeControl<Button>("ButtonIdentity", 0, 0, "Identity"))
{
    constexpr int boxWidth = 75;
    constexpr bool multiLine = false, wordWrap = false;
    for (int i = 0; i < 16; ++i) {
        const int column = i / 4, row = i % 4;
        const String boxName = String::Format("Boxes[%d][%d]", column, row);
        boxes[i] = MakeControl<TextBox>(boxName, 0, 0, boxWidth, multiLine, wordWrap, TextEdit::KeepCase);
    }
}

void MatrixForm::Connect()
{
    Form::Connect();
    SetText("Matrix");
    Listen(identityButton->clicked, [this](auto) { LoadIdentity(); });
    for (const auto& box : boxes)
        Listen(box->changed, [this](auto, auto) { ApplyBoxes(); });

    SetContent(MakeLayout());
}

// Places the boxes as the matrix is usually written: row below row.
std::shared_ptr<Control> MatrixForm::MakeLayout()
{
    const auto layout = MakeControl<VerticalLayout>();
    layout->AddContent(identityButton);
    layout->AddContent(DefaultSpacer());
    for (int row = 0; row < 4; ++row) {
        const auto boxesOfRow = MakeControl<HorizontalLayout>();
        for (int column = 0; column < 4; ++column) {
            const int index = 4 * column + row;   // the boxes are stored column after column
            boxesOfRow->AddContent(boxes[index]);
            boxesOfRow->AddContent(DefaultSpacer());
        }
        layout->AddContent(boxesOfRow);
        layout->AddContent(DefaultSpacer());
    }
    return layout;
}

// From now on, the form shows and changes these numbers; none if the pointer is null.
void MatrixForm::Bind(double* sixteenNumbers)
{
    MutexLock guard(lock);
    doubles = sixteenNumbers;
    RefreshBoxes();
}

// Like the function above. If both kinds of numbers are bound, the form shows the floats, and changes both.
void MatrixForm::Bind(float* sixteenNumbers)
{
    MutexLock guard(lock);
    floats = sixteenNumbers;
    RefreshBoxes();
}

// Writes numberAt(0) to numberAt(15) into the bound matrix: into the doubles, the floats or both.
template <class Function>
void MatrixForm::WriteNumbers(Function numberAt)
{
    MutexLock guard(lock);
    for (int i = 0; i < 16; ++i) {
        const double number = numberAt(i);
        if (doubles)
            doubles[i] = number;
        if (floats)
            floats[i] = static_cast<float>(number);
    }
}

void MatrixForm::ApplyBoxes()
{
    WriteNumbers([this](int i) { return boxes[i]->GetText().ToDouble(); });   // invalid numbers become 0
}

void MatrixForm::LoadIdentity()
{
    WriteNumbers([](int i) {
        const int column = i / 4, row = i % 4;
        return column == row ? 1 : 0;
    });
    RefreshBoxes();
}

// Shows the numbers of the bound matrix: the floats, if there are floats and doubles. Any thread; a caller may already
// hold the lock, which is re-entrant.
void MatrixForm::RefreshBoxes()
{
    MutexLock guard(lock);
    const bool isBound = doubles || floats;
    if (!isBound)
        return;
    for (int i = 0; i < 16; ++i)
        boxes[i]->SetText(String(floats ? floats[i] : doubles[i]));
}

// The owner of the matrix may change it, too, so it is shown again in every 50th frame.
void MatrixForm::OnUpdate()
{
    constexpr int framesBetweenRefreshes = 50;
    MutexLock guard(lock);
    ++updates;
    if (updates % framesBetweenRefreshes == 0)
        RefreshBoxes();
}

}
