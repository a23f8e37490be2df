#include "tools/filters/ParameterControl.h"

#include "gl/text/TextMetrics.h"
#include "gui/Drawing.h"
#include "gui/FormParts.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/ColorControls.h"
#include "gui/widgets/DropDownBox.h"
#include "gui/widgets/Slider.h"
#include "gui/widgets/TextBox.h"
#include "template/DataSynk.h"
#include "volume/VolumeTexture.h"

namespace osmara {
namespace {

constexpr int ControlWidth = 250;

ParameterControl Sending(const FilterParameter& parameter, std::shared_ptr<Control> control,
                         std::function<String()> value)
{
    return {std::move(control), [key = parameter.name, value](FilterValues& values) { values[key] = value(); }};
}

ParameterControl MakeRange(const String& name, const FilterParameter& parameter)
{
    const auto option = [&](size_t i) { return i < parameter.options.size() ? parameter.options[i].ToFloat() : 0; };
    const float value = parameter.value.ToFloat(), minimum = option(0), maximum = option(1);
    const auto slider = MakeSlider(name, ControlWidth);
    slider->Bind(nullptr, value, minimum, maximum);
    slider->SetPosition(maximum == minimum ? 0 : (value - minimum) / (maximum - minimum), false);
    return Sending(parameter, slider, [slider] { return String(slider->GetValue()); });
}

ParameterControl MakeTextBox(const String& name, const FilterParameter& parameter)
{
    const auto box = MakeControl<TextBox>(name, 0, 0, ControlWidth, false, false, TextEdit::KeepCase);
    box->SetText(parameter.value);
    return Sending(parameter, box, [box] { return box->GetText(); });
}

ParameterControl MakeCheckBox(const String& name, const FilterParameter& parameter)
{
    const auto box = MakeControl<CheckBox>(name, 0, 0, nullptr, false, true);
    if (parameter.value.ToBool())
        box->Check(false);
    return Sending(parameter, box, [box] { return String(box->GetState()); });
}

ParameterControl MakeChoice(const String& name, const FilterParameter& parameter)
{
    const auto box = MakeControl<DropDownBox>(name, 0, 0, ControlWidth);
    for (const String& option : parameter.options)
        box->AddItem(option);
    box->SelectByValue(parameter.value, false);
    return Sending(parameter, box, [box] { return box->GetSelectedValue(); });
}

ParameterControl MakeVolumeChoice(const String& name, const FilterParameter& parameter)
{
    std::vector<std::shared_ptr<VolumeTexture>> sets;
    if (const auto scene = DataSynkInstance.Get())
        sets = {scene->GetVolumeTexture(), scene->overlayVolume};
    std::erase(sets, nullptr);

    const auto box = MakeControl<DropDownBox>(name, 0, 0, ControlWidth);
    std::map<String, std::weak_ptr<BasicVolumeTexture>> byText;
    String selectedText;
    for (const auto& set : sets) {
        int64_t index = 0;
        for (const auto& volume : set->GetTextures()) {
            const String text = String(index + 1) + ") " + volume->GetTitle();
            box->AddItem(DropDownItem{text, volume->name, {}});
            byText.emplace(text, volume);
            if (volume->name == parameter.value && (selectedText.empty() || volume == set->GetSelectedTexture()))
                selectedText = text;
            ++index;
        }
    }
    box->SelectByText(selectedText, false);
    return {box, [key = parameter.name, box, byText](FilterValues& values) {
                values[key] = box->GetSelectedValue();
                if (const auto found = byText.find(box->GetSelectedText()); found != byText.end())
                    values.volumes[key] = found->second;
            }};
}

ParameterControl MakeColour(const String& name, const FilterParameter& parameter)
{
    const int side = GuiMetrics().GetLineHeight();
    const auto example =
        MakeControl<ColorExample>(name, 0, 0, side, side, Color(parameter.value), parameter.description);
    return Sending(parameter, example, [example] { return ToHex(Color(example->color)); });
}

}

ParameterControl MakeParameterControl(const String& name, const FilterParameter& parameter)
{
    switch (parameter.type) {
    case FilterParameter::SliderType:
        return MakeRange(name, parameter);
    case FilterParameter::TextType:
        return MakeTextBox(name, parameter);
    case FilterParameter::CheckType:
        return MakeCheckBox(name, parameter);
    case FilterParameter::ChoiceType:
        return MakeChoice(name, parameter);
    case FilterParameter::VolumeType:
        return MakeVolumeChoice(name, parameter);
    case FilterParameter::ColourType:
        return MakeColour(name, parameter);
    default:
        return {};
    }
}

}
