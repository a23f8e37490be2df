#pragma once

namespace osmara {

// For controls where the left button's click does something else than its drag. A hand that clicks there may tremble.
class MayTremble {
public:
    virtual bool DragsAtOnce() const { return false; }   // while the drag draws, or adjusts something finely

protected:
    ~MayTremble() = default;
};

}
