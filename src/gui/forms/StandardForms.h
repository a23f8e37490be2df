#pragma once

#include "gui/forms/Form.h"

#include <functional>

namespace osmara {

// HeadControl::CreateStandardForms also makes some forms whose classes are defined outside gui/. Register them here
// before it is called. If one of these forms is not registered, it is replaced by an empty form.
using StandardFormMaker =
    std::function<std::shared_ptr<Form>(const String& name, int top, int left, int width, int height)>;
void RegisterStandardForm(const String& name, StandardFormMaker maker);   // main thread

}
