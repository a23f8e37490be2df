#pragma once

#include "gui/ControlGroup.h"

namespace osmara {

// What makes all below it doubtful. It comes and goes without touching the rows on which the user is at work, and takes
// no room while there is nothing to tell. Main thread.
class WarningLine : public VerticalControlGroup {
public:
    WarningLine();

    bool Tell(const String& newWords);   // true when they are others, and the form has to be laid out
    const String& GetWords() const { return words; }

private:
    String words;
};

}
