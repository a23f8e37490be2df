#pragma once

#include "foundation/String.h"

#include <deque>

namespace osmara {

// What can be undone and done again. Only what changed is kept, and the oldest steps go when there is too much of it.
class TextHistory {
public:
    struct Step {
        size_t start;
        String removed, inserted;
    };

    void Add(Step step);   // forgets the steps that were undone
    // The step to take back or to take again; null when there is none.
    const Step* Undo();
    const Step* Redo();
    size_t Bytes() const { return bytes; }

    static constexpr size_t maxBytes = 16 << 20;

private:
    static size_t SizeOf(const Step& step);

    std::deque<Step> steps;
    size_t done = 0;   // steps that are in the text
    size_t bytes = 0;
};

}
