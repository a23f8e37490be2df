#include "gui/WindowGeometry.h"

#include "foundation/Settings.h"

#include <algorithm>

namespace osmara {

static constinit struct {
    Relaxed<int> windowWidth, windowHeight, tileWidth, tileHeight, guiWidth, guiHeight;
    Relaxed<int> column, row;   // of the tile that is being drawn
} geometry;

int WindowWidth()
{
    return geometry.windowWidth;
}

int WindowHeight()
{
    return geometry.windowHeight;
}

int TileWidth()
{
    return geometry.tileWidth;
}

int TileHeight()
{
    return geometry.tileHeight;
}

int GuiWidth()
{
    return geometry.guiWidth;
}

int GuiHeight()
{
    return geometry.guiHeight;
}

// Calculates the sizes that WindowWidth, TileWidth, GuiWidth and so on return. `clientWidth` and `clientHeight` are the
// size of the window without its frame, in pixels. If both are 0, the window is minimised, and all sizes stay as they
// are.
void UpdateWindowGeometry(int clientWidth, int clientHeight)
{
    const bool isMinimised = clientWidth == 0 && clientHeight == 0;
    if (isMinimised)
        return;
    geometry.windowWidth = std::max(clientWidth, 0) / 4 * 4;   // the window's width must be a multiple of 4
    geometry.windowHeight = std::max(clientHeight, 1);
    geometry.tileWidth = geometry.windowWidth / std::max<int>(Settings::TileCountX, 1);
    geometry.tileHeight = geometry.windowHeight / std::max<int>(Settings::TileCountY, 1);

    const int scalePercent = Settings::GuiScalePercent < 1 ? 100 : Settings::GuiScalePercent;
    const auto toGuiPixels = [&](int length) {
        return static_cast<int>(static_cast<float>(length * scalePercent) / 100);
    };
    geometry.guiWidth = toGuiPixels(geometry.tileWidth);
    geometry.guiHeight = toGuiPixels(geometry.tileHeight);
}

static float Ratio(int numerator, int denominator)
{
    return static_cast<float>(std::max(numerator, 1)) / static_cast<float>(std::max(denominator, 1));
}

float GetGuiScaleX()
{
    return Ratio(geometry.tileWidth, geometry.guiWidth);
}

float GetGuiScaleY()
{
    return Ratio(geometry.tileHeight, geometry.guiHeight);
}

MouseEventArgs WindowToGui(MouseEventArgs event)
{
    event.x /= GetGuiScaleX();
    event.y /= GetGuiScaleY();
    return event;
}

MouseEventArgs GuiToWindow(MouseEventArgs event)
{
    event.x *= GetGuiScaleX();
    event.y *= GetGuiScaleY();
    return event;
}

// The position at which two tiles meet belongs to the left or upper tile, because controls include their right and
// bottom edges.
static int PositionInTile(int position, int tileSize, int tileCount)
{
    const int tile = std::clamp((position - 1) / std::max(tileSize, 1), 0, std::max(tileCount, 1) - 1);
    return position - tile * tileSize;
}

MouseEventArgs WindowToTile(int x, int y)
{
    return MouseEventArgs(PositionInTile(x, geometry.tileWidth, Settings::TileCountX),
                          PositionInTile(y, geometry.tileHeight, Settings::TileCountY));
}

void SetCurrentTile(int column, int row)
{
    geometry.column = column;
    geometry.row = row;
}

int CurrentTileColumn()
{
    return geometry.column;
}

int CurrentTileRow()
{
    return geometry.row;
}

int TileOffsetX()
{
    return geometry.column * geometry.tileWidth;
}

int TileOffsetY()
{
    return geometry.row * geometry.tileHeight;
}

}
