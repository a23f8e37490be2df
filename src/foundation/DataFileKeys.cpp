#include "foundation/DataFileKeys.h"

#include "foundation/Hash.h"

namespace osmara {

DataFileKey MakeDataFileKey(const String& heldText)
{
    return {heldText.substr(0, 32), Sha2Hex(heldText)};
}

}
