#include "template/views/SceneLight.h"

#include <GL/glew.h>
#include <glm/gtc/type_ptr.hpp>

namespace osmara {

// OpenGL multiplies the position by the current model-view matrix, so load the view's matrix first.
void SetSceneLight(const SceneLight& light)
{
    const auto grey = [](float brightness) { return glm::vec4(brightness, brightness, brightness, 1); };
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
    glLightfv(GL_LIGHT0, GL_AMBIENT, glm::value_ptr(grey(light.ambient)));
    glLightfv(GL_LIGHT0, GL_DIFFUSE, glm::value_ptr(grey(light.diffuse)));
    glLightfv(GL_LIGHT0, GL_POSITION, glm::value_ptr(glm::vec4(light.position)));
    glMaterialfv(GL_FRONT, GL_SPECULAR, glm::value_ptr(grey(light.specular)));
    glMaterialf(GL_FRONT, GL_SHININESS, light.shininess);
    glColorMaterial(GL_FRONT, GL_AMBIENT_AND_DIFFUSE);
    glEnable(GL_COLOR_MATERIAL);
}

}
