#pragma once

#include "gui/input/MouseEventArgs.h"

namespace osmara {

// The window is split into tiles (the two views of passive stereo; else one), and the GUI is drawn into each tile at
// the scale that the settings name. All sizes are at least 0 and change only when the window does.
int WindowWidth();   // pixels, a multiple of 4
int WindowHeight();
int TileWidth();   // pixels
int TileHeight();
int GuiWidth();   // GUI pixels, in which all controls are placed
int GuiHeight();
void UpdateWindowGeometry(int clientWidth,
                          int clientHeight);   // after each change of the window's size or the settings

float GetGuiScaleX();   // window pixels per GUI pixel
float GetGuiScaleY();
MouseEventArgs WindowToGui(MouseEventArgs event);
MouseEventArgs GuiToWindow(MouseEventArgs event);
// A point of the window as a point of the tile that it lies in: all tiles show the same GUI. Points outside the window,
// as during a drag, belong to the nearest tile.
MouseEventArgs WindowToTile(int x, int y);

// The tile that is being drawn
void SetCurrentTile(int column, int row);
int CurrentTileColumn();
int CurrentTileRow();
int TileOffsetX();   // pixels
int TileOffsetY();

}
