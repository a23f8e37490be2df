#pragma once

#include <atomic>

namespace osmara {

// The mouse and the hands in the headset draw and push with one pen: while one of them has it, the other only points.
class Pen {
public:
    enum Holder { Nobody, Mouse, Headset };

    bool Take(Holder hand)
    {
        Holder former = Nobody;
        return holder.compare_exchange_strong(former, hand) || former == hand;
    }
    bool IsFreeFor(Holder hand) const
    {
        const Holder now = holder;
        return now == Nobody || now == hand;
    }
    bool PutAway(Holder hand) { return holder.compare_exchange_strong(hand, Nobody); }   // whether it had it

private:
    std::atomic<Holder> holder{Nobody};
};

}
