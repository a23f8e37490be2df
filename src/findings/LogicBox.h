#pragma once

#include "search/SearchBox.h"

namespace osmara {

// The search field of "Expert". Choosing a structure shows it, so that "Expert" draws conclusions from it, too.
class LogicBox : public SearchBox {
public:
    using SearchBox::SearchBox;
    void Submit() override;

protected:
    Rows FindRows(const StructureIndex& index, const String& typed, int maxRows) const override;
};

}
