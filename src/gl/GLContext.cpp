#include "gl/GLContext.h"

#include <GL/glew.h>

namespace osmara {

void PrepareContext()
{
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
}

}
