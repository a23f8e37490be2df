#pragma once

namespace osmara {

class Control;

// In a framed window the panels have no edge to slide behind, so they must not lie on one another: "Controls" steps
// aside for "Key", which gets narrower where that is not enough, and "Info" ends above them where three don't fit
// side by side. Main thread.
void ShareWindowWithPanels(Control& controls);

}
