#pragma once

#include "gui/Control.h"

#include <functional>

namespace osmara {

// One widget of each kind, and a long list. All of them call `tell` with a description of what the user has done.
std::shared_ptr<Control> MakeWidgets(std::function<void(const String&)> tell);

}
