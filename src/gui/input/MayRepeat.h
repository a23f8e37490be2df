#pragma once

namespace osmara {

// For controls that each row of a list has, and whose click takes the row away. Who clicks on means the next row, which
// has moved up: it hears also the second half of a double click.
class MayRepeat {
protected:
    ~MayRepeat() = default;
};

}
