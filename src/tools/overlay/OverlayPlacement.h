#pragma once

#include "foundation/String.h"

#include <glm/vec2.hpp>

namespace osmara {

// The position of a picture in the window, in pixels, together with the matching values of sliders and text boxes.
struct OverlayPlacement {
    glm::ivec2 corner{0}, size{0};   // `corner` is the upper left one
    glm::vec2 cornerSliders{0.5f};   // from 0 to 1, for left and top
    float scaleSlider = 0.5f;        // also from 0 to 1
    String scaleText = "1.0";

    static OverlayPlacement Centred(glm::ivec2 pictureSize, glm::ivec2 windowSize);
    // At least ten pixels of the unscaled picture stay inside the window. The scale runs from 0.5 to 1.5.
    static OverlayPlacement FromSliders(glm::ivec2 pictureSize, glm::ivec2 windowSize, glm::vec2 cornerSliders,
                                        float scaleSlider);
    // Uses the values as typed; invalid numbers count as 0.
    static OverlayPlacement FromTexts(glm::ivec2 pictureSize, glm::ivec2 windowSize, const String& left,
                                      const String& top, const String& scale);
};

}
