#include "gui/widgets/TextHistory.h"

namespace osmara {

size_t TextHistory::SizeOf(const Step& step)
{
    return sizeof(Step) + step.removed.size() + step.inserted.size();
}

// Forgets the steps that were undone, and as many of the oldest ones as necessary, but never the new step.
void TextHistory::Add(Step step)
{
    while (steps.size() > appliedSteps) {
        bytes -= SizeOf(steps.back());
        steps.pop_back();
    }
    bytes += SizeOf(step);
    steps.push_back(std::move(step));
    while (bytes > maxBytes && steps.size() > 1) {
        bytes -= SizeOf(steps.front());
        steps.pop_front();
    }
    appliedSteps = steps.size();
}

// Returns the latest step, which the caller must now undo in the text, or null if there is none. The pointer is valid
// until the next call of Add.
const TextHistory::Step* TextHistory::Undo()
{
    if (appliedSteps == 0)
        return nullptr;
    --appliedSteps;
    return &steps[appliedSteps];
}

// Returns the step that was undone last, which the caller must now apply to the text again, or null if there is none.
// The pointer is valid until the next call of Add.
const TextHistory::Step* TextHistory::Redo()
{
    if (appliedSteps == steps.size())
        return nullptr;
    ++appliedSteps;
    return &steps[appliedSteps - 1];
}

}
