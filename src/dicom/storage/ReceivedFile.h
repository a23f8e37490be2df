#pragma once

#include "foundation/String.h"

#include <cstdint>

class DcmDataset;
class DcmFileFormat;
struct T_DIMSE_C_StoreRQ;

namespace osmara {

// The status for the sender: 0 when the instance is what the request announced.
uint16_t CheckInstance(DcmDataset& dataset, const T_DIMSE_C_StoreRQ& request);

struct ReceivedFile {
    String path;
    bool isWritten = false;   // otherwise there is no such file
};

// Writes an instance into the folder, under a name made of its UIDs. A file that is there stays as it is, since others
// may read from it: another version of the same instance gets a name of its own.
ReceivedFile KeepInstance(DcmFileFormat& file, const String& folder);

}
