#include "gl/UnitQuad.h"

#include "gl/GLScopes.h"

#include <GL/glew.h>

namespace osmara {

// The shaders of full-screen passes multiply the corners by the model-view matrix only, so this matrix also contains
// the projection.
void DrawUnitQuad()
{
    glMatrixMode(GL_MODELVIEW);
    const PushedMatrix savedMatrix;
    glLoadIdentity();
    glOrtho(0, 1, 0, 1, -1, 1);   // (0, 0) is the viewport's lower left corner, (1, 1) the upper right one
    glBegin(GL_QUADS);
    glVertex2f(0, 0);
    glVertex2f(1, 0);
    glVertex2f(1, 1);
    glVertex2f(0, 1);
    glEnd();
}

}
