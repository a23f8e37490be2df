#include "gui/widgets/ColorControls.h"

#include "gl/GLScopes.h"
#include "gui/Drawing.h"
#include "gui/forms/ColorForm.h"

#include <GL/glew.h>
#include <algorithm>
#include <cmath>
#include <glm/trigonometric.hpp>

namespace osmara {

// --- The wheel

ColorKey::ColorKey(String name, int top, int left, int width, int height)
    : Control(std::move(name), top, left, width, height), radius(std::min(width / 2, height / 2))
{
}

void ColorKey::SetBrightness(float value)
{
    selection.Change([&](WheelColor& selected) { selected.brightness = value; });
    ColorChanged(SharedFromThisAs<ColorKey>(), GetColor());
}

// Selects the colour under the pointer. The event is relative to the parent, like `left` and `top`. The centre of the
// wheel is `radius` away from the left and the upper edge of this control.
void ColorKey::OnLeftClick(MouseEventArgs& event)
{
    if (event.handled)
        return;
    const float xFromCentre = static_cast<float>(event.x - left) - radius;
    const float yFromCentre = static_cast<float>(event.y - top) - radius;
    selection.Change([&](WheelColor& selected) { selected.SetFromPoint(xFromCentre, yFromCentre, radius); });
    event.handled = true;
    ColorChanged(SharedFromThisAs<ColorKey>(), GetColor());
}

static constexpr int ThirdOfWheel = 120;   // degrees between two primary colours

// Draws a third of the colour wheel, from one primary colour to the next, as a fan of triangles around the centre. The
// angles grow counterclockwise from the right.
static void DrawThirdOfWheel(int startDegrees, float radius, float brightness, const glm::vec3& startColor,
                             const glm::vec3& endColor)
{
    glBegin(GL_TRIANGLE_FAN);
    const float centreGrey = std::trunc(255 * brightness) / 255;   // a whole number of 255ths, as in a Color
    glColor4f(centreGrey, centreGrey, centreGrey, 1);
    glVertex2f(radius, radius);

    constexpr float stepPerDegree = 255.0f / ThirdOfWheel;
    for (int degrees = 0; degrees <= ThirdOfWheel; ++degrees) {
        const float endPart = stepPerDegree * degrees;   // from 0 to 255
        const glm::vec3 color = (startColor * (255 - endPart) + endColor * endPart) / 255.0f * brightness;
        const float angle = glm::radians(float(startDegrees + degrees));
        glColor4f(color.r, color.g, color.b, 1);
        glVertex2f(radius + radius * std::cos(angle), radius - radius * std::sin(angle));
    }
    glEnd();
}

static void DrawUprightCross(float x, float y)
{
    constexpr float armLength = 4;
    SetGuiColor(Color::White);
    glLineWidth(0.5f);
    glBegin(GL_LINES);
    glVertex2f(x + armLength, y);
    glVertex2f(x - armLength, y);
    glVertex2f(x, y + armLength);
    glVertex2f(x, y - armLength);
    glEnd();
}

// Draws the wheel, and a cross at the selected colour.
void ColorKey::Draw()
{
    DrawBorder(DefaultBorderColor);
    const PushedAttributes attributes(GL_CURRENT_BIT | GL_LIGHTING_BIT | GL_COLOR_BUFFER_BIT | GL_LINE_BIT);
    glEnable(GL_BLEND);
    glShadeModel(GL_SMOOTH);
    const WheelColor selected = selection.Get();
    const glm::vec3 red(1, 0, 0), green(0, 1, 0), blue(0, 0, 1);
    DrawThirdOfWheel(0, radius, selected.brightness, red, green);
    DrawThirdOfWheel(ThirdOfWheel, radius, selected.brightness, green, blue);
    DrawThirdOfWheel(2 * ThirdOfWheel, radius, selected.brightness, blue, red);

    // Unlike the angles above, that of a WheelColor grows clockwise.
    const float crossX = radius + radius * selected.saturation * std::cos(selected.angle);
    const float crossY = radius + radius * selected.saturation * std::sin(selected.angle);
    DrawUprightCross(crossX, crossY);
}

// --- Swatches

ColorExample::ColorExample(String name, int top, int left, int width, int height, Color color, String tooltip)
    : Control(std::move(name), top, left, width, height), color(color)
{
    SetTooltip(std::move(tooltip));
}

void ColorExample::Draw()
{
    DrawBorder(DefaultBorderColor);
    FillRect(color);
}

void ColorExample::OnLeftClick(MouseEventArgs& event)
{
    ColorClicked(SharedFromThisAs<ColorExample>(), color);
    event.handled = true;   // otherwise the click would also bring the form in front of the colour picker
}

ColorSelector::ColorSelector(String name, int top, int left, int width, int height, Color color)
    : ColorExample(std::move(name), top, left, width, height, color, "")
{
}

// Opens the colour picker. This control then shows every colour that the user tries there, and notifies its listeners.
// The picker's handler keeps the control alive.
void ColorSelector::OnLeftClick(MouseEventArgs& event)
{
    if (event.handled || !HitTest(event))
        return;
    const auto showTriedColor = [self = SharedFromThisAs<ColorSelector>()](Color tried) {
        self->color = tried;
        self->ColorChanged(self, tried);
    };
    if (const auto picker = ColorFormInstance.Get())
        picker->Edit(color, showTriedColor);
    event.handled = true;
}

}
