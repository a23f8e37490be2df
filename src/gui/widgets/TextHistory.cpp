#include "gui/widgets/TextHistory.h"

namespace osmara {

size_t TextHistory::SizeOf(const Step& step)
{
    return sizeof(Step) + step.removed.size() + step.inserted.size();
}

void TextHistory::Add(Step step)
{
    for (; steps.size() > done; steps.pop_back())
        bytes -= SizeOf(steps.back());
    bytes += SizeOf(step);
    steps.push_back(std::move(step));
    for (; bytes > maxBytes && steps.size() > 1; steps.pop_front())
        bytes -= SizeOf(steps.front());
    done = steps.size();
}

const TextHistory::Step* TextHistory::Undo()
{
    return done > 0 ? &steps[--done] : nullptr;
}

const TextHistory::Step* TextHistory::Redo()
{
    return done < steps.size() ? &steps[done++] : nullptr;
}

}
