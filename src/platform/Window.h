#pragma once

#include "platform/Input.h"
#include "platform/Monitors.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace osmara {

// The program's one window with its two OpenGL contexts. All functions belong to the main thread, unless they say
// otherwise.
namespace MainWindow {

struct Setup {
    std::string title;
    Area area;   // the frame included
    bool framed = true;
    bool stereoBuffers = false;
};

// Makes the window and both contexts, which share their objects, and makes the main one current. What the system
// refuses of stereo buffers and multisampling is left out. An error text comes back when it fails; then there is no
// window.
std::string Open(const Setup& setup);
void Close();
bool IsOpen();
int Monitor();   // on which most of it lies, as a place in MonitorAreas
Area Frame();    // how far it lies around the client area: left and top alone, width and height on both sides together

// The next thing that happened to the window; nothing when all is told. Never waits. Calls from other threads that
// concern the window are carried out here.
std::optional<WindowMessage> NextMessage();
// What was held when the last message happened.
const KeyTable& Keys();
// Sleeps until something happens, Wake is called, or the time is over.
void Wait(int milliseconds);
void Wake();   // any thread

void SwapBuffers();
void SwapWithMonitor(bool waits);   // as at first; else swapping does not wait for it

bool MakeMainContextCurrent();
bool MakeWorkerContextCurrent();   // the OpenGL worker's thread, for as long as it lives
void DeleteMainContext();

// Any thread may call the following. They return at once; the main thread carries them out at its next message.
void Later(std::function<void()> function);
// 0 arrow, 1 I-beam, 2 wait, 3 cross, 4 up, 5 to 8 sizing \ / - |, 9 move, 10 hand, 11 help.
void SetCursor(int shape);
void Raise();   // to the front, and asks for the user's attention
void Minimize();
void SetAlwaysOnTop(bool onTop);
void Resize(int width, int height);   // the client area
void SetMinimumSize(int width, int height);
void KeepAwake();   // no screen saver while the program runs

}

}
