#pragma once

#include "AreaModel.h"
#include "foundation/String.h"

namespace osmara::content {

// These write the files of one body area in the viewer's formats. Both return whether the file was written.
bool WriteMeshes(const AreaModel& model, const String& path);
bool WritePicture(const AreaModel& model, const String& path);

}
