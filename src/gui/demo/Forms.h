#pragma once

#include "gui/HeadControl.h"

#include <functional>

namespace osmara {

// Boxes to type in and to choose from, a panel docked at the right, and a button for each of the forms that all parts
// of the program share.
void AddForms(HeadControl& root, std::function<void(const String&)> tell);

}
