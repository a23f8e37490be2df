#pragma once

#include "foundation/Instance.h"

namespace osmara {

class BasicVolumeTexture;

// For a control that shows a volume: keeps it alive meanwhile. Any thread; ask each time, and allow for none.
class BasicVolumeTextureProtector {
public:
    virtual ~BasicVolumeTextureProtector() = default;

    virtual void SetTexture(std::shared_ptr<BasicVolumeTexture> volume) { protectedVolume.Set(std::move(volume)); }
    virtual std::shared_ptr<BasicVolumeTexture> GetTexture() const { return protectedVolume.Get(); }

private:
    SharedObject<BasicVolumeTexture> protectedVolume;
};

}
