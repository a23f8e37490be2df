#pragma once

#include "browser/Scene.h"
#include "foundation/String.h"

#include <functional>
#include <vector>

namespace osmara {

// The one open question about an import. The first two may be called on any thread, and do nothing while another
// question is open. The prompt alone takes the mouse; its callback runs once, on the main thread, when it is gone.
namespace OpenPrompt {

void Ask(String name, String title, String question, std::vector<String> answers,
         std::function<void(const String& answer)> answered);

// Whether new images join those of the scene or take their place. Unless the user cancels, `import` runs with the
// answer.
void AskImportMode(String name, String title, std::function<void(ImportMode)> import);

// For what nobody has just clicked, and what may ask a question itself: it waits for the answer to an open one. Main
// thread.
void RunWhenAnswered(std::function<void()> task);

}

}
