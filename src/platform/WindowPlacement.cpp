#include "platform/WindowPlacement.h"

#include "platform/X11Window.h"

#include <algorithm>
#include <utility>

namespace osmara {

// The current monitors. The list is empty without X11, and may be empty while a monitor is switched on or off.
static std::vector<Area> FindMonitors(SDL_Window* window)
{
    const X11Window ourWindow(window);
    if (!ourWindow.display)
        return {};
    std::vector<Area> monitors = X11MonitorAreas(ourWindow.display);
    // Without a monitor, the X server may still report a tiny one.
    constexpr int smallestWidth = 640;
    std::erase_if(monitors, [](const Area& monitor) { return monitor.width < smallestWidth; });
    return monitors;
}

// If the window fills its monitor, this returns an endless area at the same position. KeepOnMonitors reduces such an
// area to the monitor's size, so the window will also fill the monitor when that size has changed.
static Area MakeEndlessIfMonitorIsFilled(const Area& window, const std::vector<Area>& monitors)
{
    constexpr int endless = 1 << 20;   // pixels
    const Area endlessWindow{window.left, window.top, endless, endless};
    const Area monitorArea = KeepOnMonitors(endlessWindow, monitors);
    const bool fillsMonitor = monitorArea == window;
    return fillsMonitor ? endlessWindow : window;
}

// `newArea` includes the frame, which the window manager adds some time after the window was shown. A window without a
// frame that fills its monitor will also fill it when the monitor's size changes.
void WindowPlacement::Begin(SDL_Window* newWindow, const Area& newArea, bool framed)
{
    window = newWindow;
    monitors = FindMonitors(window);
    area = framed ? newArea : MakeEndlessIfMonitorIsFilled(newArea, monitors);
    isFramed = framed;
    awaitsFrame = framed;
    frameWaitStart = SDL_GetTicks();

    // Wait a little for the frame, so that the first picture has its final size.
    constexpr int longestWaitMs = 200, pauseMs = 10;
    for (int waitedMs = 0; awaitsFrame && waitedMs < longestWaitMs; waitedMs += pauseMs) {
        SDL_Delay(pauseMs);
        SDL_PumpEvents();
        FitInsideFrame();
    }
}

void WindowPlacement::Update()
{
    if (awaitsFrame)
        FitInsideFrame();
    if (!isFramed)
        MoveToRemainingMonitor();
}

void WindowPlacement::Resize(int width, int height)
{
    awaitsFrame = false;   // this is the size of the client area, so a late frame must not be subtracted from it
    area = MakeEndlessIfMonitorIsFilled({area.left, area.top, width, height}, monitors);
    SetSize(width, height);
}

// Returns how much the frame adds on the left, on top, to the width and to the height. All 0 if there is none (yet).
Area WindowPlacement::FrameExtents() const
{
    int top = 0, left = 0, bottom = 0, right = 0;
    SDL_GetWindowBordersSize(window, &top, &left, &bottom, &right);
    return {left, top, left + right, top + bottom};
}

void WindowPlacement::SetSize(int width, int height) const
{
    // SDL would enforce the window's minimum size here, too, so a smaller window needs a smaller minimum.
    int minimumWidth = 0, minimumHeight = 0;
    SDL_GetWindowMinimumSize(window, &minimumWidth, &minimumHeight);
    if (width < minimumWidth || height < minimumHeight)
        SDL_SetWindowMinimumSize(window, std::min(width, minimumWidth), std::min(height, minimumHeight));
    SDL_SetWindowSize(window, width, height);
}

// Makes the window smaller, so that it fills the wanted area together with its frame. The window manager adds the frame
// after the window was shown. That may be long after the start, if it is busy or has left the window on another
// desktop. So this is called regularly, until it sets `awaitsFrame` to false.
void WindowPlacement::FitInsideFrame()
{
    // If a frame appears after this time, the user has changed the window, for example ended its maximised state.
    constexpr uint32_t longestWaitMs = 10000;
    const Area frame = FrameExtents();   // width and height: of both sides together
    const bool isVisible = SDL_GetWindowFlags(window) & SDL_WINDOW_SHOWN;
    const bool hasFrame = frame.width + frame.height > 0;
    if (!isVisible) {
        frameWaitStart = SDL_GetTicks();   // the waiting time begins when the window is visible
    } else if (hasFrame) {
        awaitsFrame = false;
        SetSize(std::max(area.width - frame.width, 1), std::max(area.height - frame.height, 1));
        SDL_SetWindowPosition(window, area.left + frame.left, area.top + frame.top);
    } else if (SDL_GetTicks() - frameWaitStart > longestWaitMs) {
        awaitsFrame = false;
    }
}

// The user can't drag or enlarge a window without a frame. So when its monitor is unplugged, this moves it to another
// one, and back when the monitor returns. A window that fills its monitor also follows changes of the monitor's size.
void WindowPlacement::MoveToRemainingMonitor()
{
    constexpr uint32_t checkIntervalMs = 1000;
    if (SDL_GetTicks() - lastMonitorCheck < checkIntervalMs)
        return;
    lastMonitorCheck = SDL_GetTicks();

    const std::vector<Area> formerMonitors = std::exchange(monitors, FindMonitors(window));
    // While there is no monitor, some window managers move the window by themselves.
    if (monitors == formerMonitors || monitors.empty())
        return;
    const Area newArea = KeepOnMonitors(area, monitors);   // `area` stays, for when the monitor returns
    SetSize(newArea.width, newArea.height);
    SDL_SetWindowPosition(window, newArea.left, newArea.top);
}

}
