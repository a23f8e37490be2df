#pragma once

#include "gl/view/DrawSettings.h"

#include <functional>
#include <memory>
#include <vector>

namespace osmara {

class CheckBox;
class Slider;

// Ties the controls of a form to fields of the draw settings, which only the main thread may touch. Each control holds
// a value of its own: what the user does to it is posted, and Update brings back what others did to the field.
//     Connect:   bindings.Bind(proneButton, &CurrentDrawSettings::FlipAnteriorPosterior);
//     OnUpdate:  bindings.Update();
// A handler that is connected after Bind finds the new value in its own ChangeSettings.
class SettingsBindings {
public:
    template <class Number>   // float or double
    void Bind(const std::shared_ptr<Slider>& slider, Number CurrentDrawSettings::*field, float defaultValue,
              float minValue, float maxValue);
    void Bind(const std::shared_ptr<CheckBox>& box, bool CurrentDrawSettings::*field);

    // Main thread. Also hands on what was done to a control without a signal.
    void Update() const;

private:
    std::vector<std::function<void(CurrentDrawSettings&)>> updates;
};

}
