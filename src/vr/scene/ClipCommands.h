#pragma once

#include "foundation/Guarded.h"
#include "foundation/Relaxed.h"

#include <memory>
#include <optional>

namespace osmara {

// What the buttons and the slider of the clip panel do: they work the desktop's windowing form, so that headset and
// desktop show the same cut under the same name. Made with std::make_shared.
class ClipCommands : public std::enable_shared_from_this<ClipCommands> {
public:
    enum Mode { NoClip, SBand, RightLeft, AnteriorPosterior, SuperiorInferior };

    // Main thread
    void TurnOffOrToggleTrim();
    void Peel();
    void Cut(Mode axis);   // the same axis again takes the other half away

    // Any thread. The value answers at once with what is still on its way to the form.
    float GetValue() const;
    void SetValue(float value);

private:
    void ApplyValue();

    Relaxed<Mode> ClipMode{NoClip};
    bool ClipFlip = false;
    Guarded<std::optional<float>> onItsWay;
};

}
