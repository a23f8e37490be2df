#pragma once

#include "gui/Control.h"

#include <functional>

namespace osmara {

// One of every widget, which all tell what they do, and a long list.
std::shared_ptr<Control> MakeWidgets(std::function<void(const String&)> tell);

}
