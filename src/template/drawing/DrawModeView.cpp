#include "template/drawing/DrawMode.h"

#include "gl/GLScopes.h"
#include "gl/shaders/Shader.h"
#include "gl/view/DrawSettings.h"
#include "gui/input/KeyboardState.h"

#include <GL/glew.h>
#include <glm/gtc/constants.hpp>
#include <glm/trigonometric.hpp>

namespace osmara {

static void SetDrawColor(const Color& color)
{
    glColor4ub(color.r, color.g, color.b, color.a);
    if (CurrentShader)
        CurrentShader->SetUniformColor("SolidColor", color);
}

// All points of a stroke have the colour and size of the first one.
static void DrawStroke(const Stroke& stroke)
{
    const DrawPoint& first = stroke.front();
    const glm::dvec4 color = first.color * 255.0;
    SetDrawColor(Color(int(color.r), int(color.g), int(color.b), int(color.a)));
    if (first.size > 0)
        glLineWidth(first.size);
    glBegin(GL_LINE_STRIP);
    for (const DrawPoint& point : stroke)
        glVertex3fv(&point.location.x);
    glEnd();
}

// Draws a circle in the plane of an axial slice. `centre` and `radius` are in millimetres of the template.
static void DrawEraser(const glm::dvec3& centre, double radius)
{
    constexpr int stepDegrees = 10;
    SetDrawColor(Color::Black);
    glLineWidth(1);
    glBegin(GL_LINE_LOOP);
    for (int degrees = 0; degrees < 360; degrees += stepDegrees) {
        const double angle = glm::radians(double(degrees));
        glVertex3d(centre.x + radius * glm::cos(angle), centre.y + radius * glm::sin(angle), centre.z);
    }
    glEnd();
}

// Main thread. Uses the current matrices and, if there is one, the current shader.
void DrawMode::Draw(const std::optional<glm::dvec3>& eraserCentre) const
{
    MutexLock guard(lock);
    if (strokes.empty())
        return;
    // These restore OpenGL's line width, colour and matrix at the end.
    const PushedAttributes attributes(GL_LINE_BIT | GL_CURRENT_BIT);
    const PushedMatrix matrix;
    SetDrawColor(Color::White);
    for (const Stroke& stroke : strokes)
        if (!stroke.empty())
            DrawStroke(stroke);
    if (eraserCentre)
        DrawEraser(*eraserCentre, eraseRadius);
}

bool IsErasing(const CurrentDrawSettings& settings)
{
    return settings.EraseMode || (settings.DrawingMode && KeyboardState::IsHeld(Key::Shift));
}

}
