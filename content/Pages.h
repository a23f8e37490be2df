#pragma once

#include "AreaModel.h"
#include "MadeFiles.h"

namespace osmara::content {

// Makes the folder that acts as text server, with a page for each structure and each rule, and the "servers.cfg" that
// contains the path of this folder.
bool MakePages(MadeFiles& made, const String& folder);

// The pictures that the pages of an area's structures show.
bool HasPagePictures(const String& folder, Area area);
bool MakePagePictures(MadeFiles& made, const String& folder, const AreaModel& model);

}
