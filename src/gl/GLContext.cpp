#include "gl/GLContext.h"

#include "platform/Threads.h"

#include <GL/glew.h>

namespace osmara {

void PrepareContext()
{
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
}

bool IsMainContextCurrent()
{
    return ThreadNumber() == 1 && glGetString(GL_VERSION);
}

}
