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
constexpr bool WithoutSignal = false;   // for functions that set a control's value

// Stores what `getValue` returns as the parameter's value when the filter is started.
ParameterControl BindToParameter(const FilterParameter& parameter, std::shared_ptr<Control> control,
                                 std::function<String()> getValue)
{
    const auto storeValue = [name = parameter.name, getValue](FilterValues& values) { values[name] = getValue(); };
    return {.control = std::move(control), .read = storeValue};
}

// The filter gets the slider's position, from 0 to 1. The parameter's two options are the values at the ends of the
// slider, and only determine where the initial value is between them; missing options count as 0.
ParameterControl MakeRangeSlider(const String& name, const FilterParameter& parameter)
{
    const auto option = [&](size_t i) { return i < parameter.options.size() ? parameter.options[i].ToFloat() : 0; };
    const float initialValue = parameter.value.ToFloat(), minimum = option(0), maximum = option(1);
    const float initialPosition = maximum == minimum ? 0 : (initialValue - minimum) / (maximum - minimum);

    const auto slider = MakeSlider(name, ControlWidth);
    Relaxed<float>* const noVariable = nullptr;   // without one, GetValue returns the position, whatever the ends are
    slider->Bind(noVariable, initialValue, minimum, maximum);
    slider->SetPosition(initialPosition, WithoutSignal);
    return BindToParameter(parameter, slider, [slider] { return String(slider->GetValue()); });
}

ParameterControl MakeTextBox(const String& name, const FilterParameter& parameter)
{
    constexpr bool multiLine = false, wordWrap = false;
    const auto box = MakeControl<TextBox>(name, 0, 0, ControlWidth, multiLine, wordWrap, TextEdit::KeepCase);
    box->SetText(parameter.value);
    return BindToParameter(parameter, box, [box] { return box->GetText(); });
}

ParameterControl MakeCheckBox(const String& name, const FilterParameter& parameter)
{
    Relaxed<bool>* const noVariable = nullptr;   // the box then has a value of its own
    constexpr bool inverted = false, pictureStyle = true;
    const auto box = MakeControl<CheckBox>(name, 0, 0, noVariable, inverted, pictureStyle);
    if (parameter.value.ToBool())
        box->Check(WithoutSignal);
    return BindToParameter(parameter, box, [box] { return String(box->GetState()); });
}

ParameterControl MakeOptionChoice(const String& name, const FilterParameter& parameter)
{
    const auto box = MakeControl<DropDownBox>(name, 0, 0, ControlWidth);
    for (const String& option : parameter.options)
        box->AddItem(option);
    box->SelectByValue(parameter.value, WithoutSignal);
    return BindToParameter(parameter, box, [box] { return box->GetSelectedValue(); });
}

// A volume of the scene, with its text in the list.
struct ListedVolume {
    String text;
    std::shared_ptr<BasicVolumeTexture> volume;
    bool isSelected;   // in its set
};

// The scene contains two sets of volumes, the scans and the overlays. Several volumes may have the same title, so each
// text begins with the volume's number in its set.
std::vector<ListedVolume> ListVolumes()
{
    std::vector<ListedVolume> listed;
    const auto scene = DataSynkInstance.Get();
    if (!scene)
        return listed;
    for (const std::shared_ptr<VolumeTexture>& set : {scene->GetVolumeTexture(), scene->overlayVolume}) {
        if (!set)
            continue;
        int64_t number = 1;
        for (const auto& volume : set->GetTextures()) {
            const String text = String(number) + ") " + volume->GetTitle();
            listed.push_back({text, volume, volume == set->GetSelectedTexture()});
            ++number;
        }
    }
    return listed;
}

// Returns the text of the volume with this name; empty if there is none. Of several, the selected one is preferred.
String FindTextOfVolume(const std::vector<ListedVolume>& listed, const String& volumeName)
{
    String text;
    for (const ListedVolume& entry : listed)
        if (entry.volume->name == volumeName && (text.empty() || entry.isSelected))
            text = entry.text;
    return text;
}

// Lists all volumes of the scene. The filter gets the chosen volume itself, and not only its name, which others may
// have.
ParameterControl MakeVolumeChoice(const String& name, const FilterParameter& parameter)
{
    const auto box = MakeControl<DropDownBox>(name, 0, 0, ControlWidth);
    const std::vector<ListedVolume> listed = ListVolumes();
    std::map<String, std::weak_ptr<BasicVolumeTexture>> volumesByText;   // weak, so that the user can close them
    for (const ListedVolume& entry : listed) {
        box->AddItem(DropDownItem{.text = entry.text, .value = entry.volume->name, .tooltip = {}});
        volumesByText.emplace(entry.text, entry.volume);
    }
    box->SelectByText(FindTextOfVolume(listed, parameter.value), WithoutSignal);

    const auto storeVolume = [parameterName = parameter.name, box, volumesByText](FilterValues& values) {
        values[parameterName] = box->GetSelectedValue();
        const auto selected = volumesByText.find(box->GetSelectedText());
        if (selected != volumesByText.end())
            values.volumes[parameterName] = selected->second;
    };
    return {.control = box, .read = storeVolume};
}

ParameterControl MakeColourChoice(const String& name, const FilterParameter& parameter)
{
    const int size = GuiMetrics().GetLineHeight();
    const auto swatch =
        MakeControl<ColorExample>(name, 0, 0, size, size, Color(parameter.value), parameter.description);
    return BindToParameter(parameter, swatch, [swatch] { return ToHex(Color(swatch->color)); });
}

}

ParameterControl MakeParameterControl(const String& name, const FilterParameter& parameter)
{
    switch (parameter.type) {
    case FilterParameter::SliderType:
        return MakeRangeSlider(name, parameter);
    case FilterParameter::TextType:
        return MakeTextBox(name, parameter);
    case FilterParameter::CheckType:
        return MakeCheckBox(name, parameter);
    case FilterParameter::ChoiceType:
        return MakeOptionChoice(name, parameter);
    case FilterParameter::VolumeType:
        return MakeVolumeChoice(name, parameter);
    case FilterParameter::ColourType:
        return MakeColourChoice(name, parameter);
    default:
        return {};   // no control
    }
}

}
