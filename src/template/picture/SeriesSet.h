#pragma once

#include "volume/BasicVolumeTexture.h"

namespace osmara {

// A body area's reference scan: a series of a scanner that its template was made from. It is looked for below the
// folder with the templates' pictures and kept in a file of its own, so that later openings need not search.
class SeriesSet : public BasicVolumeTexture {
public:
    SeriesSet();

    // The folder without a backslash at its end; the text is the number of a body area, or a Series Instance UID.
    // False when the body area names no scan, and after a message when the scan could not be had.
    bool Load(const String& folder, const String& text);

private:
    bool LoadSeries(const String& folder, const String& uid);
    bool BuildFromFiles(const String& folder, const String& uid);
};

}
