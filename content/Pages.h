#pragma once

#include "AreaModel.h"
#include "MadeFiles.h"

namespace osmara::content {

// Makes the folder from which the viewer reads its pages, with one for each structure and each rule. Also writes the
// "servers.cfg" that contains the path of this folder.
bool MakePages(MadeFiles& made, const String& folder);

// Each structure's page shows a picture of the structure. These functions find and make the pictures of one body area.
bool HasPagePictures(const String& folder, Area area);
bool MakePagePictures(MadeFiles& made, const String& folder, const AreaModel& model);

}
