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

// Returns the left or top edge of the picture for a slider position from 0 to 1. Between these, the picture moves
// through the whole window, but a few pixels always stay visible. Both sizes are in pixels.
static int CornerFromSlider(float position, int pictureSize, int windowSize)
{
    constexpr int visiblePixels = 10;
    const float corner = position * float(pictureSize + windowSize) - float(pictureSize);
    // This isn't std::clamp, because in a tiny window the first limit is above the second one.
    const int lowest = visiblePixels - pictureSize, highest = windowSize - visiblePixels;
    return corner <= float(lowest) ? lowest : std::min(ToPixels(corner), highest);
}

// The scale only changes the size: the corner depends on the size of the unscaled picture.
OverlayPlacement OverlayPlacement::FromSliders(glm::ivec2 pictureSize, glm::ivec2 windowSize, glm::vec2 cornerSliders,
                                               float scaleSlider)
{
    const float scale = scaleSlider + float(ScaleAtSliderStart);
    constexpr int digitsAndPoint = 4;   // such as "1.25"
    OverlayPlacement placement;
    placement.cornerSliders = cornerSliders;
    placement.scaleSlider = scaleSlider;
    placement.scaleText = String(double(scale)).Substring(0, digitsAndPoint);
    for (const int axis : {0, 1}) {
        placement.corner[axis] = CornerFromSlider(cornerSliders[axis], pictureSize[axis], windowSize[axis]);
        placement.size[axis] = ToPixels(float(pictureSize[axis]) * scale);
    }
    return placement;
}

// Returns the slider position for a typed left or top edge: 0 and 1 if the unscaled picture touches the edges of the
// window. This isn't the inverse of CornerFromSlider, so the picture jumps when the user drags the slider afterwards,
// unless it is in the middle.
static float SliderFromCorner(int corner, int pictureSize, int windowSize)
{
    const double freePixels = windowSize - pictureSize;
    return freePixels == 0 ? 0.5f : ClampToSlider(corner / freePixels);
}

OverlayPlacement OverlayPlacement::FromTexts(glm::ivec2 pictureSize, glm::ivec2 windowSize, const String& left,
                                             const String& top, const String& scale)
{
    const float scaleFactor = scale.ToFloat();
    OverlayPlacement placement;
    placement.corner = {ToPixels(left.ToDouble()), ToPixels(top.ToDouble())};
    placement.scaleSlider = ClampToSlider(scaleFactor - ScaleAtSliderStart);
    placement.scaleText = scale;
    for (const int axis : {0, 1}) {
        placement.cornerSliders[axis] = SliderFromCorner(placement.corner[axis], pictureSize[axis], windowSize[axis]);
        placement.size[axis] = ToPixels(float(pictureSize[axis]) * scaleFactor);
    }
    return placement;
}

}
