#pragma once

namespace osmara {

// Names for arguments that the forms of this folder and of tools/ pass to controls.

inline constexpr bool HasCloseBox = true;      // for the constructor of Form
inline constexpr bool InFront = true;          // for Show: raises the form in front of the others
inline constexpr bool WithoutSignal = false;   // for changes of a control that must not call its handlers
inline constexpr bool Unstretched = true;      // for control groups whose members keep their own width
inline constexpr int WidthFromLayout = 0;      // for controls that a layout stretches
inline constexpr int WidthOfText = 0;          // for labels: as wide as their text
inline constexpr int ViewSpacing = 4;          // GUI pixels between the views of a form

inline constexpr bool SingleLine = false, WithoutWordWrap = false;   // for text boxes
inline constexpr bool Horizontal = true;                             // for sliders

// The pictures on the buttons, as numbered in resources/pictures/Pictures.cpp.
namespace Icon {
inline constexpr int Move = 149, Anatomy = 150, ResizeAcross = 151, ResizeAlong = 152, Images = 153, SliceUp = 155,
                     SliceDown = 156, Back = 157, Next = 158, ZoomIn = 160, ZoomOut = 161, FourViews = 162,
                     Automatic = 163, Follow = 164, Orientation = 168, Reset = 170, Cancel = 172, Accept = 177,
                     Stop = 178, Preview = 193, SwitchOn = 194, SwitchOff = 195, Imprint = 198, Male = 200,
                     Female = 202, Rotate = 270;
inline constexpr int Select = 165, SelectPressed = 166, Report = 169, Save = 173, Open = 174, New = 175, Region = 182,
                     Wireframe = 183, View2D = 184, View3D = 185, Draw = 186, Drill = 187, Proximity = 188,
                     Deform = 189, Smudge = 190, Prone = 191, MouseWheel = 205;
}

}
