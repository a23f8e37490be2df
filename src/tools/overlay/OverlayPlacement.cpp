#include "tools/overlay/OverlayPlacement.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace osmara {

static constexpr double ScaleAtSliderStart = 0.5;   // the whole slider adds 1

// Huge numbers, which the user may type, become the largest int.
static int ToPixels(double value)
{
    constexpr double largest = std::numeric_limits<int>::max();
    return std::isnan(value) ? 0 : static_cast<int>(std::clamp(value, -largest, largest));
}

static float ClampToSlider(double position)
{
    return position > 0 ? static_cast<float>(std::min(position, 1.0)) : 0;
}

OverlayPlacement OverlayPlacement::Centred(glm::ivec2 pictureSize, glm::ivec2 windowSize)
{
    return {(windowSize - pictureSize) / 2, pictureSize};
}

// While a slider moves from 0 to 1, the picture moves through the whole window. At both ends, a few pixels stay
// visible.
OverlayPlacement OverlayPlacement::FromSliders(glm::ivec2 pictureSize, glm::ivec2 windowSize, glm::vec2 cornerSliders,
                                               float scaleSlider)
{
    constexpr int visiblePixels = 10;
    const float scale = scaleSlider + float(ScaleAtSliderStart);
    OverlayPlacement placement;
    placement.cornerSliders = cornerSliders;
    placement.scaleSlider = scaleSlider;
    placement.scaleText = String(double(scale)).Substring(0, 4);   // two decimals

    for (const int axis : {0, 1}) {
        const int picture = pictureSize[axis], window = windowSize[axis];
        const float corner = cornerSliders[axis] * float(picture + window) - float(picture);
        // This isn't std::clamp, because in a tiny window the first limit is above the second one.
        const int lowest = visiblePixels - picture, highest = window - visiblePixels;
        placement.corner[axis] = corner <= float(lowest) ? lowest : std::min(ToPixels(corner), highest);
        placement.size[axis] = ToPixels(float(picture) * scale);
    }
    return placement;
}

// Unlike in FromSliders, the ends of the sliders stand for a picture that touches the edge of the window. So the
// picture jumps when the user drags a slider afterwards, unless it is in the middle.
OverlayPlacement OverlayPlacement::FromTexts(glm::ivec2 pictureSize, glm::ivec2 windowSize, const String& left,
                                             const String& top, const String& scale)
{
    const float scaleFactor = scale.ToFloat();
    OverlayPlacement placement;
    placement.corner = {ToPixels(left.ToDouble()), ToPixels(top.ToDouble())};
    placement.scaleSlider = ClampToSlider(scaleFactor - ScaleAtSliderStart);
    placement.scaleText = scale;

    for (const int axis : {0, 1}) {
        placement.size[axis] = ToPixels(float(pictureSize[axis]) * scaleFactor);
        const double freePixels = windowSize[axis] - pictureSize[axis];
        placement.cornerSliders[axis] = freePixels == 0 ? 0.5f : ClampToSlider(placement.corner[axis] / freePixels);
    }
    return placement;
}

}
