#pragma once

namespace osmara {

// The numbers of the widgets' pictures in the program's resources, for GetResourceTexture.
namespace WidgetPicture {
inline constexpr int SliderThumb = 119;
inline constexpr int HorizontalSliderCap = 120, VerticalSliderCap = 121;   // the two ends of the track
inline constexpr int HorizontalSliderTrack = 122, VerticalSliderTrack = 123;
inline constexpr int UpArrow = 124, DownArrow = 125;
inline constexpr int CheckedBox = 129, UncheckedBox = 131;
inline constexpr int Background = 132;   // of text boxes, drop-down boxes and forms
}

}
