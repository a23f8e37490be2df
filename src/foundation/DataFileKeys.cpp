#include "foundation/DataFileKeys.h"

#include "foundation/Hash.h"

namespace osmara {

DataFileKey MakeDataFileKey(const String& secretText)
{
    return {secretText.substr(0, 32), Sha2Hex(secretText)};
}

}
