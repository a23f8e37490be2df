#include "tools/controls/LightingForm.h"

#include "gui/FormParts.h"
#include "gui/widgets/TextBox.h"
#include "registration/FormConstants.h"
#include "template/ChangeDrawSettings.h"

namespace osmara {

LightingForm::LightingForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, WithCloseBox)
{
    resizableLeft = resizableRight = true;
}

static ControlPtr MakeLightingRow(const String& name, const char* caption, const ControlPtr& control)
{
    constexpr int captionWidth = 150;
    return Captioned("Label" + name, caption, captionWidth, control);
}

// Makes a row with a slider for a setting from 0 to 1. "Set Default" in the slider's menu restores `defaultValue`.
ControlPtr LightingForm::MakeSliderRow(const String& name, const char* caption, float CurrentDrawSettings::*setting,
                                       float defaultValue)
{
    const auto slider = MakeSlider("Slider" + name, WidthFromLayout);
    bindings.Bind(slider, setting, defaultValue, 0, 1);
    return MakeLightingRow(name, caption, Stretched(slider));
}

void LightingForm::Connect()
{
    Form::Connect();
    SetText("Lighting");
    const auto shininess =
        MakeControl<TextBox>("TextShininess", 0, 0, 50, SingleLine, WithoutWordWrap, TextEdit::KeepCase);
    shininess->SetText("32.0");   // the initial value of MaterialShininess
    shininess->charFilter = IsDecimalChar;
    Listen(shininess->changed, [](auto, const String& typed) { OnShininessChanged(typed); });

    using Field = CurrentDrawSettings;
    const CurrentDrawSettings initial;
    // The ray caster only shades edges that are steeper than this. The initial value is much smaller, so after "Set
    // Default" far fewer edges are shaded than at first.
    constexpr float defaultGradientMinimum = 1;
    SetContent(
        Column({MakeSliderRow("Ambience", "Ambience: ", &Field::LightAmbient, initial.LightAmbient),
                MakeSliderRow("Diffuse", "Diffuse: ", &Field::LightDiffuse, initial.LightDiffuse),
                MakeSliderRow("Specular", "Specular: ", &Field::MaterialSpecular, initial.MaterialSpecular),
                MakeLightingRow("Shininess", "Shininess: ", FixedSize(shininess)),
                MakeSliderRow("GradientMinimum", "Grad Min: ", &Field::GradientMinimum, defaultGradientMinimum)}));
}

// Ignores 0 and texts that are no number, which occur while the user is typing.
void LightingForm::OnShininessChanged(const String& typed)
{
    const float shininess = typed.IsDouble() ? typed.ToFloat() : 0;
    if (shininess != 0)
        ChangeDrawSettings([shininess](CurrentDrawSettings& settings) { settings.MaterialShininess = shininess; });
}

}
