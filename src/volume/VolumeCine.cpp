// Plays the volumes of a set one after the other, like the frames of a film.

#include "foundation/DateTime.h"
#include "volume/VolumeTexture.h"

namespace osmara {

void VolumeTexture::StepCine()
{
    static int64_t lastStep = Milliseconds();   // one clock for all sets
    const Volumes volumes = GetTextures();
    if (volumes.empty())
        return;

    const int count = static_cast<int>(volumes.size()), shown = cine.frame;
    for (int i = 0; i < count; ++i)
        volumes[i]->hidden = i != shown;

    const int64_t now = Milliseconds();
    if (!(now - lastStep > 1000.0 / cine.framesPerSecond))
        return;
    lastStep = now;
    const int next = (shown + 1) % count;
    cine.frame = next;
    if (next <= 0 || !cine.synchroniseWindows)
        return;

    BasicVolumeTexture &volume = *volumes[next], &first = *volumes[0];
    volume.band = first.band;
    volume.threshold = first.threshold;
    volume.SetWindow(first.GetLower(), first.GetUpper());
    volume.SetPresets(first.GetSortedPresets());
    volume.UpdateTransferFunction();
}

}
