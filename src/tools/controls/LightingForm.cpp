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

void LightingForm::Connect()
{
    Form::Connect();
    SetText("Lighting");
    const auto makeRow = [](const String& name, const char* caption, const ControlPtr& control) {
        constexpr int captionWidth = 150;
        return Captioned("Label" + name, caption, captionWidth, control);
    };
    const auto makeSliderRow = [&](const String& name, const char* caption, float CurrentDrawSettings::*field,
                                   float defaultValue) {
        const auto slider = MakeSlider("Slider" + name, WidthFromLayout);
        bindings.Bind(slider, field, defaultValue, 0, 1);
        return makeRow(name, caption, Stretched(slider));
    };

    const auto shininess =
        MakeControl<TextBox>("TextShininess", 0, 0, 50, SingleLine, WithoutWordWrap, TextEdit::KeepCase);
    shininess->SetText("32.0");
    shininess->charFilter = IsDecimalChar;
    Listen(shininess->changed, [](auto, const String& typed) { OnShininessChanged(typed); });

    SetContent(Column({makeSliderRow("Ambience", "Ambience: ", &CurrentDrawSettings::LightAmbient, 0.6f),
                       makeSliderRow("Diffuse", "Diffuse: ", &CurrentDrawSettings::LightDiffuse, 0.15f),
                       makeSliderRow("Specular", "Specular: ", &CurrentDrawSettings::MaterialSpecular, 1),
                       makeRow("Shininess", "Shininess: ", FixedSize(shininess)),
                       makeSliderRow("GradientMinimum", "Grad Min: ", &CurrentDrawSettings::GradientMinimum, 1)}));
}

// Ignores 0 and texts that are no number, which occur while the user is typing.
void LightingForm::OnShininessChanged(const String& typed)
{
    const float shininess = typed.IsDouble() ? typed.ToFloat() : 0;
    if (shininess != 0)
        ChangeDrawSettings([shininess](CurrentDrawSettings& settings) { settings.MaterialShininess = shininess; });
}

}
