#include "views/SettingsBindings.h"

#include "gui/tasks/FrameRequest.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/Slider.h"
#include "template/ChangeDrawSettings.h"

namespace osmara {

namespace {

// Keeps the value of a control and a field of the draw settings equal. The user changes the control's value on the
// mouse input thread, and the main thread the field. `lastCommonValue` is the value when both were equal, so whichever
// differs from it has changed since.
template <class Value, class Field>
class Binding : public std::enable_shared_from_this<Binding<Value, Field>> {
public:
    explicit Binding(Field CurrentDrawSettings::*field)
        : controlValue(Value(CurrentDrawSettings().*field)), field(field), lastCommonValue(controlValue)
    {
    }

    Relaxed<Value> controlValue;

    // Called on any thread when the user has changed the control. Posts a task that changes the field, too, because
    // only the main thread may do that. `pendingChanges` counts the tasks that haven't run yet: until then, Update must
    // not copy the field's old value to the control.
    void PostChange(Value value)
    {
        ++pendingChanges;
        ChangeDrawSettings([self = this->shared_from_this(), value](CurrentDrawSettings& settings) {
            self->lastCommonValue = value;   // control and field are equal again
            settings.*self->field = value;
            --self->pendingChanges;
        });
    }

    // Main thread, in every frame. Copies a change of the control to the field, or of the field to the control. If both
    // have changed, the control's value is used, because the user has just chosen it.
    void Update(CurrentDrawSettings& settings)
    {
        const Value currentControlValue = controlValue, fieldValue = Value(settings.*field);
        const bool willTaskSetField = pendingChanges > 0;   // see PostChange
        if (willTaskSetField)
            return;
        if (currentControlValue != lastCommonValue) {
            settings.*field = currentControlValue;
            lastCommonValue = currentControlValue;
            RequestFrame();
        } else if (fieldValue != lastCommonValue) {
            controlValue = fieldValue;
            lastCommonValue = fieldValue;
            RequestFrame();
        }
    }

private:
    Field CurrentDrawSettings::*const field;
    Value lastCommonValue;   // of control and field; main thread
    std::atomic<int> pendingChanges = 0;
};

}

// The slider changes `controlValue` of the binding, which is a copy of the field. The connected handler keeps the
// binding alive for as long as the slider exists.
template <class Number>
void SettingsBindings::Bind(const std::shared_ptr<Slider>& slider, Number CurrentDrawSettings::*field,
                            float defaultValue, float minValue, float maxValue)
{
    const auto binding = std::make_shared<Binding<float, Number>>(field);
    slider->Bind(binding->controlValue, defaultValue, minValue, maxValue);
    slider->valueChanged.connect([binding](auto, float value) { binding->PostChange(value); });
    updates.push_back([binding](CurrentDrawSettings& settings) { binding->Update(settings); });
}

template void SettingsBindings::Bind(const std::shared_ptr<Slider>&, float CurrentDrawSettings::*, float, float, float);
template void SettingsBindings::Bind(const std::shared_ptr<Slider>&, double CurrentDrawSettings::*, float, float,
                                     float);

// The box changes `controlValue` of the binding, which is a copy of the field. The connected handler keeps the binding
// alive for as long as the box exists.
void SettingsBindings::Bind(const std::shared_ptr<CheckBox>& box, bool CurrentDrawSettings::*field)
{
    const auto binding = std::make_shared<Binding<bool, bool>>(field);
    box->Bind(binding->controlValue);
    box->changed.connect([binding](auto, bool isOn) { binding->PostChange(isOn); });
    updates.push_back([binding](CurrentDrawSettings& settings) { binding->Update(settings); });
}

void SettingsBindings::Update() const
{
    const auto settings = DrawSettings();
    for (const auto& update : updates)
        update(*settings);
}

}
