#include "navigation/IGTLForm.h"

#include "document/Features.h"
#include "gui/forms/MakeForm.h"
#include "gui/layouts/Layouts.h"
#include "gui/layouts/Spacer.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/Label.h"

namespace osmara {

IGTLForm::IGTLForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, WithCloseBox),
      disconnectButton(MakeControl<Button>("ButtonDisconnect", 0, 0, "Disconnect"))   // the layout places it
{
}

// There is no way to connect yet, so the button "Disconnect" is always disabled.
void IGTLForm::Connect()
{
    Form::Connect();
    SetText("Surgical Navigation");
    disconnectButton->Disable();
    const auto layout = MakeControl<VerticalLayout>();
    layout->AddContent(MakeControl<Label>("LabelState", 0, 0, 0, "No navigation system is connected.", Label::Left));
    layout->AddContent(DoubleSpacer());
    layout->AddContent(MakeControl<FixedSizeLayout>(disconnectButton));
    SetContent(layout);
}

void IGTLForm::Disconnect()
{
    if (!disconnectButton->disabled)
        disconnectButton->PerformClick();
}

// Adds the form "Surgical Navigation" to the program, which the button "Navigate" opens.
void AddNavigation(FeatureTable& table)
{
    auto& form = table.forms[ToolForm::IGTL];
    form.make = [] {
        constexpr int top = 0, left = 0, width = 800, height = 600;
        return MakeForm(IGTLFormInstance, "IGTLForm", top, left, width, height);
    };
    form.onAttached = [] { IGTLFormInstance.Get()->CentreInWindow(); };
}

}
