#pragma once

namespace osmara {

void NoteDrag();   // with each event of one that draws or lays something, with the mouse or in the headset

// For a worker whose result brings another scan into sight, or takes those away that are: until no drag goes on, and
// none has for a second. A hand that lays the template on them, drag after drag, would go on with what it doesn't mean.
void WaitForHand();

}
