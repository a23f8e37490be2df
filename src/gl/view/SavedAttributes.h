#pragma once

#include <GL/glew.h>

namespace osmara {

// Restores OpenGL's attributes at its end, also if other framebuffers were bound in the meantime. The attributes
// include the draw buffer of the bound framebuffer, so `framebuffer` is bound both when they are saved and when they
// are restored.
class SavedAttributes {
public:
    explicit SavedAttributes(unsigned newFramebuffer) : framebuffer(newFramebuffer)
    {
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glPushAttrib(GL_ALL_ATTRIB_BITS);
    }
    ~SavedAttributes()
    {
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glPopAttrib();
    }
    SavedAttributes(const SavedAttributes&) = delete;
    SavedAttributes& operator=(const SavedAttributes&) = delete;

private:
    const unsigned framebuffer;
};

}
