#include "views/SettingsBindings.h"

#include "gui/tasks/FrameRequest.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/Slider.h"
#include "template/ChangeDrawSettings.h"

namespace osmara {

namespace {

// Shows a field of the draw settings in a control. The field belongs to the main thread, so the control has a copy of
// its value. The user's changes are posted to the field, and Update copies all other changes to the control.
template <class Value, class Field>
class Binding : public std::enable_shared_from_this<Binding<Value, Field>> {
public:
    explicit Binding(Field CurrentDrawSettings::*field)
        : controlValue(Value(CurrentDrawSettings().*field)), field(field)
    {
    }

    Relaxed<Value> controlValue;

    // Called on any thread when the user has changed the control.
    void PostChange(Value value)
    {
        ++pendingChanges;
        ChangeDrawSettings([self = this->shared_from_this(), value](CurrentDrawSettings& settings) {
            settings.*self->field = value;
            --self->pendingChanges;
        });
    }

    // Main thread, in every frame. While a change is pending, the control already shows what the field will be.
    void Update(const CurrentDrawSettings& settings)
    {
        const Value fieldValue = Value(settings.*field);
        if (pendingChanges > 0 || fieldValue == controlValue)
            return;
        controlValue = fieldValue;
        RequestFrame();
    }

private:
    Field CurrentDrawSettings::*const field;
    std::atomic<int> pendingChanges = 0;
};

}

// The connected handlers keep the bindings alive for as long as the controls exist.
template <class Number>
void SettingsBindings::Bind(const std::shared_ptr<Slider>& slider, Number CurrentDrawSettings::*field,
                            float defaultValue, float minValue, float maxValue)
{
    const auto binding = std::make_shared<Binding<float, Number>>(field);
    slider->Bind(binding->controlValue, defaultValue, minValue, maxValue);
    slider->valueChanged.connect([binding](auto, float value) { binding->PostChange(value); });
    updates.push_back([binding](const CurrentDrawSettings& settings) { binding->Update(settings); });
}

template void SettingsBindings::Bind(const std::shared_ptr<Slider>&, float CurrentDrawSettings::*, float, float, float);
template void SettingsBindings::Bind(const std::shared_ptr<Slider>&, double CurrentDrawSettings::*, float, float,
                                     float);

void SettingsBindings::Bind(const std::shared_ptr<CheckBox>& box, bool CurrentDrawSettings::*field)
{
    const auto binding = std::make_shared<Binding<bool, bool>>(field);
    box->Bind(binding->controlValue);
    box->changed.connect([binding](auto, bool isOn) { binding->PostChange(isOn); });
    updates.push_back([binding](const CurrentDrawSettings& settings) { binding->Update(settings); });
}

void SettingsBindings::Update() const
{
    const auto settings = DrawSettings();
    for (const auto& update : updates)
        update(*settings);
}

}
