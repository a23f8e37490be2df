#include "tools/overlay/OverlayPlace.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace osmara {

static int ToPixels(double value)
{
    constexpr double most = std::numeric_limits<int>::max();
    return std::isnan(value) ? 0 : static_cast<int>(std::clamp(value, -most, most));
}

static float ToSlider(double value)
{
    return value > 0 ? static_cast<float>(std::min(value, 1.0)) : 0;
}

OverlayPlace OverlayPlace::Centred(glm::ivec2 picture, glm::ivec2 window)
{
    return {(window - picture) / 2, picture};
}

OverlayPlace OverlayPlace::FromSliders(glm::ivec2 picture, glm::ivec2 window, glm::vec2 sliders, float scaleSlider)
{
    constexpr int keptInside = 10;
    const float scale = scaleSlider + 0.5f;
    OverlayPlace place{{}, {}, sliders, scaleSlider, String(double(scale)).Substring(0, 4)};
    for (const int axis : {0, 1}) {
        const float wanted = sliders[axis] * float(picture[axis] + window[axis]) - float(picture[axis]);
        const int least = keptInside - picture[axis], most = window[axis] - keptInside;
        place.corner[axis] = wanted <= float(least) ? least : std::min(ToPixels(wanted), most);
        place.size[axis] = ToPixels(float(picture[axis]) * scale);
    }
    return place;
}

OverlayPlace OverlayPlace::FromTexts(glm::ivec2 picture, glm::ivec2 window, const String& left, const String& top,
                                     const String& scale)
{
    const float factor = scale.ToFloat();
    OverlayPlace place{{ToPixels(left.ToDouble()), ToPixels(top.ToDouble())}, {}, {}, ToSlider(factor - 0.5), scale};
    for (const int axis : {0, 1}) {
        const double room = window[axis] - picture[axis];
        place.size[axis] = ToPixels(float(picture[axis]) * factor);
        place.sliders[axis] = room == 0 ? 0.5f : ToSlider(place.corner[axis] / room);
    }
    return place;
}

}
