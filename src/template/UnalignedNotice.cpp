#include "template/UnalignedNotice.h"

#include "template/DataSynk.h"

namespace osmara {

String UnalignedNotice(const std::shared_ptr<BasicVolumeTexture>& volume)
{
    const auto scene = DataSynkInstance.Get();
    return !scene || scene->IsAligned(volume) ? String()
                                              : "The template is not aligned with this scan, so this may be wrong.";
}

}
