#pragma once

#include "foundation/Instance.h"

namespace osmara {

class BasicVolumeTexture;

// Base class of controls that show a volume, which it keeps alive. Any thread may replace the volume: call GetTexture
// for each use, and expect null.
class BasicVolumeTextureProtector {
public:
    virtual ~BasicVolumeTextureProtector() = default;

    virtual void SetTexture(std::shared_ptr<BasicVolumeTexture> volume) { protectedVolume.Set(std::move(volume)); }
    virtual std::shared_ptr<BasicVolumeTexture> GetTexture() const { return protectedVolume.Get(); }

private:
    SharedObject<BasicVolumeTexture> protectedVolume;
};

}
