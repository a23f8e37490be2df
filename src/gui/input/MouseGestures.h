#pragma once

#include "gui/input/MouseEventArgs.h"
#include "platform/Input.h"

#include <memory>

namespace osmara {

class Control;

// Completes an event by comparing it with the previous one: how far the mouse has moved, which buttons have changed,
// and whether it is a click or a drag. Of `current`, only the position, the wheel and the state of the buttons are
// used.
MouseEventArgs ClassifyMouseEvent(const MouseEventArgs& current, const MouseEventArgs& previous);

// Converts the window's mouse messages to events, and sends these to the root control, which runs the controls'
// handlers.
//
// A gesture begins when a button is pressed, and ends when that button is released. In between, the other buttons are
// ignored.
class MouseGestures {
public:
    void Handle(const WindowMessage& message);

private:
    using Event = MouseEventArgs;

    Event Compare(const Event& pointer) const { return ClassifyMouseEvent(pointer, previous); }
    void Send(const Event& event);
    void HandlePointer(const WindowMessage& message, const Event& pointer);
    void HandlePress(const Event& pointer);
    void HandleDoubleClick(const Event& secondPress);
    void HandleRelease(const Event& pointer);
    void HandleLostCapture(const Event& pointer);
    void HandleWheel(const Event& pointer, double step);

    Event previous;                          // the last event that was sent, except for turns of the wheel
    unsigned gestureButton = 0;              // the button that began the current gesture; 0 if there is none
    Event leftPress;                         // where the left button was last pressed
    std::weak_ptr<Control> pressedControl;   // the control that was there
};

}
