#pragma once

#include "foundation/Color.h"

#include <memory>

namespace osmara {

// How the views are drawn: what shows, where the slice lies on the screen, opacities, light and colours. Forms bind
// their switches and sliders to the fields. "Left" in an opacity means x at or below the midline, not the patient's
// left.
struct CurrentDrawSettings {
    // The size is that of the tile that is being drawn, in pixels.
    explicit CurrentDrawSettings(int tileWidth = 0, int tileHeight = 0);
    void Reset(int tileWidth, int tileHeight) { *this = CurrentDrawSettings(tileWidth, tileHeight); }

    bool WheelStepsSlices = false;
    bool Show2DView = true;
    bool Flag2 = false;
    bool Show3DView = false;
    bool Flag4 = false;
    bool TransitionCleared = false;
    bool Render3DView = false;

    double ViewOffsetX = 0, ViewOffsetY = 0;   // pixels
    double StereoEyeShift = 0;                 // pixels; of the eye that is being drawn, like the next
    double StereoEyeOffset = 0;                // scene units
    bool ReverseEyes = false;
    double ViewRoll = 0;   // degrees
    float ViewZoom = 0;    // pixels a millimetre

    bool LinkStretches = false;
    float Magnify2DX = 1, Magnify2DY = 1;

    float LeftOpacity2D = 0.5f, RightOpacity2D = 0.5f;   // of the template
    float LeftScanOpacity2D = 1, RightScanOpacity2D = 1;
    float StructureOpacity3D = 0.75f;
    float SliceAlpha3D = 0.04f;   // of the scans in the 3D view

    // The first four are the uniform "Lights".
    float LightAmbient = 0.6f, LightDiffuse = 0.15f, MaterialSpecular = 1, MaterialShininess = 32;
    float GradientMinimum = 0.03f;
    float PenWidth = 3, LineWidth = 2;

    bool DrawingMode = false;
    bool EraseMode = false;
    bool RoiDrawMode = false;   // the QEV tool
    bool ThreeSlices = false;
    bool RegionsBelowAnatomy = true;
    bool FollowClick = false;
    bool PanViews = false;
    bool RotateViews = false;
    bool AlignAnatomy = false;
    bool AlignImages = false;
    bool ShowNames = true;
    bool Flag18 = true;
    bool ShowCoordinates = false;

    Color RoiColor = Color::LightBlue;
    Color Color2 = Color::LightGreen, Color3 = Color::Cyan, Color4 = Color::Purple;

    bool FlipAnteriorPosterior = false;
    bool FlipLeftRight = false;

    // Every field, floating values by their bits: a value that is not a number equals itself.
    bool operator==(const CurrentDrawSettings& other) const;

    // A view glides to its target when each frame does
    //     current.Add(ClampStep(Difference(target, current), step));
    // Only offsets, zoom, stretches and opacities glide; the other fields of a difference are those of its first
    // operand.
    static CurrentDrawSettings Difference(const CurrentDrawSettings& a, const CurrentDrawSettings& b);
    static CurrentDrawSettings ClampStep(const CurrentDrawSettings& difference, float step);
    void Add(const CurrentDrawSettings& difference);
    bool HasArrived(const CurrentDrawSettings& target) const;   // in all that glides, but for the last digits
    void TakeSwitches(const CurrentDrawSettings& stored);       // those of a stored presentation, which do not glide
};

// The settings in force, made when first asked for. Never empty.
std::shared_ptr<CurrentDrawSettings> DrawSettings();

}
