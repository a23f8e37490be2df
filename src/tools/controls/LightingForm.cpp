#include "tools/controls/LightingForm.h"

#include "gl/text/TextMetrics.h"
#include "gui/Drawing.h"
#include "gui/FormParts.h"
#include "gui/layouts/Arrange.h"
#include "gui/widgets/Label.h"
#include "gui/widgets/Slider.h"
#include "gui/widgets/TextBox.h"
#include "template/ChangeDrawSettings.h"

namespace osmara {

LightingForm::LightingForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, true)
{
    resizableLeft = resizableRight = true;
}

void LightingForm::Connect()
{
    Form::Connect();
    SetText("Lighting");
    const auto row = [](const String& name, const char* caption, const ControlPtr& control) {
        return Captioned("Label" + name, caption, 150, control);
    };
    const auto sliderRow = [&](const String& name, const char* caption, float CurrentDrawSettings::*field,
                               float reset) {
        const auto slider = MakeSlider("Slider" + name, 0);
        bindings.Bind(slider, field, reset, 0, 1);
        return row(name, caption, Stretched(slider));
    };

    const auto shininess = MakeControl<TextBox>("TextShininess", 0, 0, 50, false, false, 0);
    shininess->SetText("32.0");
    shininess->charFilter = IsDecimalChar;
    Listen(shininess->changed, [](auto, const String& typed) { OnShininessChanged(typed); });

    SetContent(Column({sliderRow("Ambience", "Ambience: ", &CurrentDrawSettings::LightAmbient, 0.6f),
                       sliderRow("Diffuse", "Diffuse: ", &CurrentDrawSettings::LightDiffuse, 0.15f),
                       sliderRow("Specular", "Specular: ", &CurrentDrawSettings::MaterialSpecular, 1),
                       row("Shininess", "Shininess: ", FixedSize(shininess)),
                       sliderRow("GradientMinimum", "Grad Min: ", &CurrentDrawSettings::GradientMinimum, 1)}));
}

void LightingForm::OnShininessChanged(const String& typed)
{
    if (const float value = typed.IsDouble() ? typed.ToFloat() : 0; value != 0)
        ChangeDrawSettings([value](CurrentDrawSettings& settings) { settings.MaterialShininess = value; });
}

}
