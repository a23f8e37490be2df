#pragma once

#include <memory>
#include <vector>

namespace osmara {

class Form;

// Lets the root make the window settings and the forms for looking into the running program, all hidden.
void RegisterDeveloperForms();

// Those that the user may open now, with their names in a menu: the window settings, and the others in debug mode.
struct DeveloperForm {
    const char* menuText;
    std::shared_ptr<Form> form;
};
std::vector<DeveloperForm> ListDeveloperForms();

}
