#pragma once

#include "AreaModel.h"
#include "MadeFiles.h"

namespace osmara::content {

// Makes the folder from which the viewer reads its pages, with one for each structure and each rule. Also writes the
// "servers.cfg" that contains the path of this folder.
bool MakePages(MadeFiles& made, const String& folder);

// The pictures that the pages of an area's structures show.
bool HasPagePictures(const String& folder, Area area);
bool MakePagePictures(MadeFiles& made, const String& folder, const AreaModel& model);

}
