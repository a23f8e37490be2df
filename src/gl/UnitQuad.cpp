#include "gl/UnitQuad.h"

#include "gl/GLScopes.h"

#include <GL/glew.h>

namespace osmara {

void DrawUnitQuad()
{
    glMatrixMode(GL_MODELVIEW);
    const PushedMatrix matrix;
    glLoadIdentity();
    glOrtho(0, 1, 0, 1, -1, 1);
    glBegin(GL_QUADS);
    glVertex2f(0, 0);
    glVertex2f(1, 0);
    glVertex2f(1, 1);
    glVertex2f(0, 1);
    glEnd();
}

}
