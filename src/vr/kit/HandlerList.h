#pragma once

#include "foundation/Instance.h"

#include <algorithm>
#include <functional>
#include <vector>

namespace osmara {

// Handlers of one kind of input: those of lower priority first, equal ones as they came. Each ends with its owner.
// Any thread may add one, also a handler that is being called.
template <class... Arguments>
class HandlerList {
public:
    using Handler = std::function<bool(Arguments...)>;   // true when it has consumed the input

    void Add(int priority, std::weak_ptr<const void> owner, Handler handler)
    {
        const MutexLock guard(adding);
        const auto longer = std::make_shared<Entries>(*entries.Get());
        std::erase_if(*longer, [](const Entry& entry) { return entry.owner.expired(); });
        longer->insert(std::ranges::upper_bound(*longer, priority, {}, &Entry::priority),
                       {priority, std::move(owner), std::move(handler)});
        entries.Set(longer);
    }

    // All of them, also after one has consumed the input.
    bool Call(Arguments... arguments) const
    {
        const auto current = entries.Get();
        bool consumed = false;
        for (const Entry& entry : *current)
            if (const auto owner = entry.owner.lock())
                consumed |= entry.handler(arguments...);
        return consumed;
    }

private:
    struct Entry {
        int priority;
        std::weak_ptr<const void> owner;
        Handler handler;
    };
    using Entries = std::vector<Entry>;

    Mutex adding;   // one at a time
    SharedObject<const Entries> entries{std::make_shared<Entries>()};
};

}
