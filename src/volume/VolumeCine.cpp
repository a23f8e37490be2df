// Plays the volumes of a set one after the other, like the frames of a film.

#include "foundation/DateTime.h"
#include "volume/VolumeTexture.h"

namespace osmara {

// Gives the volume the colours and the value window of the other one.
static void CopyWindow(BasicVolumeTexture& from, BasicVolumeTexture& to)
{
    to.band = from.band;
    to.threshold = from.threshold;
    to.SetWindow(from.GetLower(), from.GetUpper());
    to.SetPresets(from.GetSortedPresets());
    to.UpdateTransferFunction();
}

// Called in every frame while the cine is playing: shows one volume and hides the others, and changes to the next one
// when its time has come. The user may change the cine's fields at any time.
void VolumeTexture::StepCine()
{
    static int64_t lastStep = Milliseconds();   // one clock for all sets: only the scene's set ever plays
    const Volumes volumes = GetTextures();
    if (volumes.empty())
        return;

    const int count = static_cast<int>(volumes.size()), shownIndex = cine.frame;
    for (int i = 0; i < count; ++i)
        volumes[i]->hidden = i != shownIndex;

    const int64_t now = Milliseconds();
    const double millisecondsPerFrame = 1000 / cine.framesPerSecond;
    const bool isNextDue = now - lastStep > millisecondsPerFrame;
    if (!isNextDue)
        return;
    lastStep = now;
    const int nextIndex = (shownIndex + 1) % count;
    cine.frame = nextIndex;
    if (nextIndex > 0 && cine.synchroniseWindows)
        CopyWindow(*volumes[0], *volumes[nextIndex]);
}

}
