#pragma once

#include "volume/BasicVolumeTexture.h"

namespace osmara {

// A body area's reference scan: the series from which its template was made. The first time, it is made from its DICOM
// images, and then stored in a single file, which loads faster.
class SeriesSet : public BasicVolumeTexture {
public:
    SeriesSet();

    // `folder` has no trailing backslash. `bodyAreaOrUid` is the number of a body area or a Series Instance UID.
    // Returns false if the body area has no reference scan, and, after a message box, if the scan could not be loaded.
    bool Load(const String& folder, const String& bodyAreaOrUid);

private:
    bool LoadSeries(const String& folder, const String& uid);
    bool BuildFromFiles(const String& folder, const String& uid);
};

}
