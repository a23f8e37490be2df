#pragma once

#include "foundation/Color.h"

namespace osmara {

// A colour as a point on a wheel: the hue is the direction, the saturation the distance from the centre.
struct WheelColor {
    float angle = 0;        // radians; y grows downwards
    float saturation = 0;   // from 0 to 1, like brightness and opacity
    float brightness = 1, opacity = 1;

    WheelColor() = default;
    explicit WheelColor(const Color& color);

    // Takes hue and saturation from a point relative to the centre. Outside the wheel, the saturation is 1.
    void SetFromPoint(float x, float y, float radius);
    Color ToColor() const;   // the hue in whole degrees
};

}
