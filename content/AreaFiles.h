#pragma once

#include "AreaModel.h"
#include "foundation/String.h"

namespace osmara::content {

// The files of one area, as the program reads them. All return whether the file was written.
bool WriteMeshes(const AreaModel& model, const String& path);
bool WritePicture(const AreaModel& model, const String& path);

}
