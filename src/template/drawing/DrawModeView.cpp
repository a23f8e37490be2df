#include "template/drawing/DrawMode.h"

#include "gl/GLScopes.h"
#include "gl/shaders/Shader.h"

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

static void DrawStroke(const Stroke& stroke)
{
    const glm::dvec4 color = stroke.front().color * 255.0;
    SetDrawColor(Color(int(color.r), int(color.g), int(color.b), int(color.a)));
    if (stroke.front().size > 0)
        glLineWidth(stroke.front().size);
    glBegin(GL_LINE_STRIP);
    for (const DrawPoint& point : stroke)
        glVertex3fv(&point.location.x);
    glEnd();
}

static void DrawEraser(const glm::dvec3& centre, double radius)
{
    SetDrawColor(Color::Black);
    glLineWidth(1);
    glBegin(GL_LINE_LOOP);
    for (int degrees = 0; degrees < 360; degrees += 10) {
        const double angle = glm::radians(double(degrees));
        glVertex3d(centre.x + radius * glm::cos(angle), centre.y + radius * glm::sin(angle), centre.z);
    }
    glEnd();
}

void DrawMode::Draw(bool showEraser, const glm::dvec3& eraserCentre) const
{
    MutexLock guard(lock);
    if (strokes.empty())
        return;
    const PushedAttributes attributes(GL_LINE_BIT | GL_CURRENT_BIT);
    const PushedMatrix matrix;
    SetDrawColor(Color::White);
    for (const Stroke& stroke : strokes)
        if (!stroke.empty())
            DrawStroke(stroke);
    if (showEraser)
        DrawEraser(eraserCentre, eraseRadius);
}

}
