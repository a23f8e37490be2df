#pragma once

#include "AreaModel.h"

namespace osmara::content {

// A real head scan with 116 labelled regions, from the Debian package mricron-data. Throws when it is not installed.
AreaModel ReadBrain(const Grid& grid);

}
