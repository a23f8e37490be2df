// Plays the volumes of a set one after the other, like the frames of a film.

#include "foundation/DateTime.h"
#include "volume/VolumeTexture.h"

namespace osmara {

// Called in every frame while the cine is playing: shows one volume and hides the others, and changes to the next one
// when its time has come.
void VolumeTexture::StepCine()
{
    static int64_t lastStep = Milliseconds();   // one clock for all sets
    const Volumes volumes = GetTextures();
    if (volumes.empty())
        return;

    const int count = static_cast<int>(volumes.size()), shownIndex = cine.frame;
    for (int i = 0; i < count; ++i)
        volumes[i]->hidden = i != shownIndex;

    const int64_t now = Milliseconds();
    const bool isNextDue = now - lastStep > 1000.0 / cine.framesPerSecond;
    if (!isNextDue)
        return;
    lastStep = now;
    const int nextIndex = (shownIndex + 1) % count;
    cine.frame = nextIndex;
    if (nextIndex <= 0 || !cine.synchroniseWindows)
        return;

    BasicVolumeTexture &next = *volumes[nextIndex], &first = *volumes[0];
    next.band = first.band;
    next.threshold = first.threshold;
    next.SetWindow(first.GetLower(), first.GetUpper());
    next.SetPresets(first.GetSortedPresets());
    next.UpdateTransferFunction();
}

}
