#pragma once

namespace osmara {

class Control;

// In a framed window the panels have no edge to slide behind, so they must not lie on one another: "Controls" steps
// aside for "Key", which gets narrower where that is not enough, and "Info" ends above them. Main thread.
void ShareWindowWithPanels(Control& controls);

}
