#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"

#include <functional>

namespace osmara {

class Button;
class ColorExample;
class ColorKey;
class Label;
class Slider;

// The program's one colour picker. It changes the caller's colour while the user tries others; its close box brings the
// old one back.
class ColorForm : public Form {
public:
    ColorForm(String name, int top, int left, int width, int height);
    void Connect() override;

    // Opens the picker. The colour must live until the picker is closed or opened on another one; it may be null. The
    // callback gets the colour when "Save" is pressed, on the mouse input thread. Any thread.
    using SavedCallback = std::function<void(Color)>;
    void Edit(Color* color, SavedCallback onSaved);

    void SetNewColor(const Color& color);

private:
    std::shared_ptr<Control> MakeLayout() const;
    void OnSave();
    void OnClose();

    const std::shared_ptr<Label> description;
    const std::shared_ptr<ColorKey> wheel;
    const std::shared_ptr<ColorExample> previousColor, newColor;
    const std::shared_ptr<Label> brightnessLabel;
    const std::shared_ptr<Slider> brightness;
    const std::shared_ptr<Label> red, green, blue;
    const std::shared_ptr<Button> saveButton;
    std::vector<std::shared_ptr<ColorExample>> namedColors;

    Mutex lock;   // guards the next two, and is held while the bound colour is written
    Color* bound = nullptr;
    SavedCallback saved;
};

inline Instance<ColorForm> ColorFormInstance;

}
