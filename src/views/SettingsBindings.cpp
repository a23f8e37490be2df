#include "views/SettingsBindings.h"

#include "gui/tasks/FrameRequest.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/Slider.h"
#include "template/ChangeSettings.h"

namespace osmara {

namespace {

template <class Value>
class Binding : public std::enable_shared_from_this<Binding<Value>> {
public:
    explicit Binding(Value CurrentDrawSettings::*field)
        : shown(CurrentDrawSettings().*field), field(field), agreed(shown)
    {
    }

    Relaxed<Value> shown;   // the control's own

    void Post(Value value)
    {
        ++changesOnTheirWay;
        ChangeSettings([self = this->shared_from_this(), value](CurrentDrawSettings& settings) {
            settings.*self->field = self->agreed = value;
            --self->changesOnTheirWay;
        });
    }

    // The control is written only when the field has changed: its signal may be about to tell of a newer value.
    void Update(CurrentDrawSettings& settings)
    {
        const Value now = shown;
        if (changesOnTheirWay > 0 || (now == agreed && settings.*field == agreed))
            return;
        if (now != agreed)
            settings.*field = now;
        else
            shown = settings.*field;
        agreed = settings.*field;
        RequestFrame();
    }

private:
    Value CurrentDrawSettings::*const field;
    Value agreed;   // what control and field both held last; main thread
    std::atomic<int> changesOnTheirWay = 0;
};

}

// The slot keeps the binding, and with it the bound value, for as long as the control lives.
void SettingsBindings::Bind(const std::shared_ptr<Slider>& slider, float CurrentDrawSettings::*field,
                            float defaultValue, float minValue, float maxValue)
{
    const auto binding = std::make_shared<Binding<float>>(field);
    slider->Bind(binding->shown, defaultValue, minValue, maxValue);
    slider->valueChanged.connect([binding](auto, float value) { binding->Post(value); });
    updates.push_back([binding](CurrentDrawSettings& settings) { binding->Update(settings); });
}

void SettingsBindings::Bind(const std::shared_ptr<CheckBox>& box, bool CurrentDrawSettings::*field)
{
    const auto binding = std::make_shared<Binding<bool>>(field);
    box->Bind(binding->shown);
    box->changed.connect([binding](auto, bool isOn) { binding->Post(isOn); });
    updates.push_back([binding](CurrentDrawSettings& settings) { binding->Update(settings); });
}

void SettingsBindings::Update() const
{
    const auto settings = DrawSettings();
    for (const auto& update : updates)
        update(*settings);
}

}
