#pragma once

#include "volume/BasicVolumeTexture.h"

namespace osmara {

// A body area's own picture: the slices that come with its template.
class BMPSet : public BasicVolumeTexture {
public:
    BMPSet() : BasicVolumeTexture("Body Area Series") {}

    bool LoadArea(const String& bodyArea);   // the number as text; false when its slices cannot be read

    // For a tumour at a site: shows the structures that matter there, and lays their pictures over the slices. The side
    // is that of the patient: 0 left, 1 right, 2 in the midline, else unknown.
    void ApplyDynamicTextures(int bodyArea, int tumourKey, int side);

private:
    void ApplyOverlay(const String& path);
};

}
