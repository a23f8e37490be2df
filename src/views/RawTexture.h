#pragma once

#include <glm/vec2.hpp>
#include <glm/vec4.hpp>

namespace osmara {

// Looking into textures of others, by their names in OpenGL. Main thread.

struct TextureInfo {
    unsigned target = 0;   // 0 for what can't be shown: no texture, or one with several samples
    int width = 0, height = 0, depth = 0;
    unsigned internalFormat = 0;
    bool isColor = false, isDepth = false;
};

enum class TextureState { Missing, NotResident, Usable };
TextureState GetTextureState(unsigned texture);
TextureInfo InspectTexture(unsigned texture);

// The texel under a point of the picture, which goes from 0 to 1 to the right and down. Row 0 is the lowest one, or the
// uppermost when the picture is shown upside down.
glm::ivec2 FindTexel(const TextureInfo& info, const glm::dvec2& point, bool upsideDown);
glm::vec4 ReadTexel(unsigned texture, const TextureInfo& info, const glm::ivec2& texel);   // of the first layer

// Shows one channel as grey, or all as they are stored, and brings the texture's own arrangement back at its end.
class ShownChannel {
public:
    ShownChannel(unsigned texture, int channel);   // 0 to 3 for red to alpha, -1 for all
    ~ShownChannel();
    ShownChannel(const ShownChannel&) = delete;
    ShownChannel& operator=(const ShownChannel&) = delete;

private:
    const unsigned texture;
    int own[4];
};

// What follows is drawn over the form, whose own opacity stays: mixed by its alpha, or as if it had none.
void PrepareToDrawTexture(bool blended);

}
