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
    selection.Change([&](WheelColor& now) { now.brightness = value; });
    ColorChanged(SharedFromThisAs<ColorKey>(), GetColor());
}

void ColorKey::OnLeftClick(MouseEventArgs& event)
{
    if (event.handled)
        return;
    const float x = static_cast<float>(event.x - left) - radius, y = static_cast<float>(event.y - top) - radius;
    selection.Change([&](WheelColor& now) { now.Pick(x, y, radius); });
    event.handled = true;
    ColorChanged(SharedFromThisAs<ColorKey>(), GetColor());
}

// A third of the wheel, from one primary colour to the next.
static void DrawThird(int start, float radius, float brightness, const glm::vec3& from, const glm::vec3& to)
{
    glBegin(GL_TRIANGLE_FAN);
    const float grey = std::trunc(255 * brightness) / 255;
    glColor4f(grey, grey, grey, 1);
    glVertex2f(radius, radius);
    for (int degrees = 0; degrees <= 120; ++degrees) {
        const float angle = glm::radians(float(start + degrees));
        const glm::vec3 color = (from * (255 - 2.125f * degrees) + to * (2.125f * degrees)) / 255.0f * brightness;
        glColor4f(color.r, color.g, color.b, 1);
        glVertex2f(radius + radius * std::cos(angle), radius - radius * std::sin(angle));
    }
    glEnd();
}

void ColorKey::Draw()
{
    DrawBorder(DefaultBorderColor);
    const PushedAttributes attributes(GL_CURRENT_BIT | GL_LIGHTING_BIT | GL_COLOR_BUFFER_BIT | GL_LINE_BIT);
    glEnable(GL_BLEND);
    glShadeModel(GL_SMOOTH);
    const WheelColor now = selection.Get();
    const glm::vec3 red(1, 0, 0), green(0, 1, 0), blue(0, 0, 1);
    DrawThird(0, radius, now.brightness, red, green);
    DrawThird(120, radius, now.brightness, green, blue);
    DrawThird(240, radius, now.brightness, blue, red);

    const float x = radius + radius * now.saturation * std::cos(now.angle);
    const float y = radius + radius * now.saturation * std::sin(now.angle);
    SetGuiColor(Color::White);
    glLineWidth(0.5f);
    glBegin(GL_LINES);
    glVertex2f(x + 4, y);
    glVertex2f(x - 4, y);
    glVertex2f(x, y + 4);
    glVertex2f(x, y - 4);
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

void ColorSelector::OnLeftClick(MouseEventArgs& event)
{
    if (event.handled || !HitTest(event))
        return;
    if (const auto form = ColorFormInstance.Get())
        form->Edit(color, [self = SharedFromThisAs<ColorSelector>()](Color tried) {
            self->color = tried;
            self->ColorChanged(self, tried);
        });
    event.handled = true;
}

}
