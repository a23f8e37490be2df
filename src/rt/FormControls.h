#pragma once

#include "gui/ControlGroup.h"
#include "gui/widgets/CheckBox.h"

namespace osmara {

// The pictures of buttons, as numbered in resources/pictures/Pictures.cpp.
namespace ButtonPicture {
inline constexpr int Cancel = 172, Save = 173, Accept = 177, Stop = 178;
}

// For the constructor of Form.
inline constexpr bool WithCloseBox = true, WithoutCloseBox = false;

// A check box that is drawn as a picture, and has a state of its own. The layout places it.
inline std::shared_ptr<CheckBox> MakePictureCheckBox(const String& name)
{
    constexpr int top = 0, left = 0;
    constexpr bool inverted = false, pictureStyle = true;
    return MakeControl<CheckBox>(name, top, left, nullptr, inverted, pictureStyle);
}

// A list whose rows keep their own width.
inline std::shared_ptr<VerticalControlGroup> MakeRowList(const String& name, int width = 0, int height = 0)
{
    constexpr int top = 0, left = 0;
    constexpr bool direct = true;
    return MakeControl<VerticalControlGroup>(name, top, left, width, height, direct);
}

}
