// Plays the volumes of a set one after the other, like the frames of a film.

#include "foundation/DateTime.h"
#include "volume/VolumeTexture.h"

namespace osmara {

// Shows `to` as `from` is shown: with the same colours, value window, threshold and band.
static void CopyColoursAndWindow(BasicVolumeTexture& from, BasicVolumeTexture& to)
{
    to.SetPresets(from.GetSortedPresets());
    to.SetShownValues(from.GetShownValues());
}

static void ShowOnly(int shownIndex, const VolumeTexture::Volumes& volumes)
{
    for (int i = 0; i < static_cast<int>(volumes.size()); ++i)
        volumes[i]->hidden = i != shownIndex;
}

// Called in every frame while the cine is playing: shows the volume with the index `cine.frame`, and chooses the next
// one when its time has come.
void VolumeTexture::StepCine()
{
    static int64_t lastChange = Milliseconds();   // one clock for all sets: only the scene's set ever plays
    const Volumes volumes = GetTextures();
    if (volumes.empty())
        return;
    const int shownIndex = cine.frame;   // read once, because the user may change it at any time
    ShowOnly(shownIndex, volumes);

    const int64_t now = Milliseconds();
    const double millisecondsPerVolume = 1000 / cine.framesPerSecond;
    const bool isNextDue = now - lastChange > millisecondsPerVolume;
    if (isNextDue) {
        lastChange = now;
        const int nextIndex = (shownIndex + 1) % static_cast<int>(volumes.size());
        if (nextIndex > 0 && cine.synchroniseWindows)
            CopyColoursAndWindow(*volumes[0], *volumes[nextIndex]);
        cine.frame = nextIndex;   // shown from the next frame on
    }
}

}
