#pragma once

#include "foundation/Guarded.h"
#include "gui/Control.h"
#include "gui/widgets/WheelColor.h"

namespace osmara {

// The colour wheel, as large as fits into the control when it is made.
class ColorKey : public Control {
public:
    ColorKey(String name, int top, int left, int width, int height);

    boost::signals2::signal<void(std::shared_ptr<ColorKey>, Color)> ColorChanged;   // not by SetColor

    Color GetColor() const { return selection.Get().ToColor(); }
    float GetBrightness() const { return selection.Get().brightness; }
    void SetColor(Color color) { selection.Set(WheelColor(color)); }
    void SetBrightness(float value);

    void Draw() override;
    void OnLeftClick(MouseEventArgs& event) override;
    void OnLeftDrag(MouseEventArgs& event) override { OnLeftClick(event); }

private:
    const float radius;
    Guarded<WheelColor> selection;
};

// Shows a colour, and tells it when it is clicked.
class ColorExample : public Control {
public:
    ColorExample(String name, int top, int left, int width, int height, Color color, String tooltip);

    Relaxed<Color> color;
    boost::signals2::signal<void(std::shared_ptr<ColorExample>, Color)> ColorClicked;

    void Draw() override;
    void OnLeftClick(MouseEventArgs& event) override;
    void OnLeftDrag(MouseEventArgs& event) override;
};

// Shows a colour of the caller's, which must outlive the control or be unbound with Bind(nullptr). A click opens the
// picker on it.
class ColorSelector : public Control {
public:
    ColorSelector(String name, int top, int left, int width, int height, Color* bound);

    boost::signals2::signal<void(std::shared_ptr<ColorSelector>, Color)>
        ColorChanged;   // when the picker's "Save" was pressed

    void Bind(Color* color) { bound = color; }

    void Draw() override;
    void OnLeftClick(MouseEventArgs& event) override;
    void OnLeftDrag(MouseEventArgs& event) override { OnLeftClick(event); }

private:
    Relaxed<Color*> bound;
};

// The four bytes as one: another thread may be at work on the same colour.
Color ReadColor(Color& color);
void WriteColor(Color& color, const Color& newColor);

}
