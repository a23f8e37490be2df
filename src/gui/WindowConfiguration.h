#pragma once

namespace osmara {

// "config.cfg" beside the program: width, height, GUI scale in percent and monitor, one a line. Values that it does not
// tell keep theirs, but width and height start at 0. An old file in "Viewer" moves to its new place.
void ReadConfigFile(int& width, int& height, int& scalePercent, int& monitor);
bool WriteConfigFile(int width, int height, int scalePercent, int monitor);

// Without the panels of the desktop; of the first monitor when there is none of that index. The width is a multiple
// of 4.
void GetMonitorWorkArea(int& left, int& top, int& width, int& height, int monitor);

// The width that the file tells of a window with this frame. It is a multiple of 4, as a screen's there: the scene
// leaves out up to three pixels, and a window that fills the screen must not count as one that does not.
int WidthWithFrame(int sceneWidth, int frameWidth);

// The GUI scale with which a start shows a window of that width when the file tells `percent`.
int UsableScale(int percent, int windowWidth);

// Decides place, size, scale and monitor of the window. Without a file it fills the screen, and there is one from then
// on; the user is asked whether one that no longer fits should be put right.
void LoadWindowConfiguration();

}
