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

// Selects the colour under the pointer. The centre of the wheel is `radius` away from the left and top of the control.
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

// Draws a third of the colour wheel, from one primary colour to the next, as a fan of triangles around the centre. The
// angles grow counterclockwise from the right.
static void DrawThirdOfWheel(int startDegrees, float radius, float brightness, const glm::vec3& startColor,
                             const glm::vec3& endColor)
{
    glBegin(GL_TRIANGLE_FAN);
    const float grey = std::trunc(255 * brightness) / 255;
    glColor4f(grey, grey, grey, 1);
    glVertex2f(radius, radius);

    constexpr int thirdDegrees = 120;
    constexpr float stepPerDegree = 255.0f / thirdDegrees;
    for (int degrees = 0; degrees <= thirdDegrees; ++degrees) {
        const float endPart = stepPerDegree * degrees;   // from 0 to 255
        const glm::vec3 color = (startColor * (255 - endPart) + endColor * endPart) / 255.0f * brightness;
        const float angle = glm::radians(float(startDegrees + degrees));
        glColor4f(color.r, color.g, color.b, 1);
        glVertex2f(radius + radius * std::cos(angle), radius - radius * std::sin(angle));
    }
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
    DrawThirdOfWheel(120, radius, selected.brightness, green, blue);
    DrawThirdOfWheel(240, radius, selected.brightness, blue, red);

    const float crossX = radius + radius * selected.saturation * std::cos(selected.angle);
    const float crossY = radius + radius * selected.saturation * std::sin(selected.angle);
    constexpr float armLength = 4;
    SetGuiColor(Color::White);
    glLineWidth(0.5f);
    glBegin(GL_LINES);
    glVertex2f(crossX + armLength, crossY);
    glVertex2f(crossX - armLength, crossY);
    glVertex2f(crossX, crossY + armLength);
    glVertex2f(crossX, crossY - armLength);
    glEnd();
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
void ColorSelector::OnLeftClick(MouseEventArgs& event)
{
    if (event.handled || !HitTest(event))
        return;
    const auto showTriedColor = [self = SharedFromThisAs<ColorSelector>()](Color tried) {
        self->color = tried;
        self->ColorChanged(self, tried);
    };
    if (const auto form = ColorFormInstance.Get())
        form->Edit(color, showTriedColor);
    event.handled = true;
}

}
