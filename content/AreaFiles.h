#pragma once

#include "AreaModel.h"
#include "foundation/String.h"

namespace osmara::content {

// Write the files of one body area as the viewer reads them. Both return whether the file was written.
bool WriteMeshes(const AreaModel& model, const String& path);
bool WritePicture(const AreaModel& model, const String& path);

}
