#include "platform/headset/OpenXr.h"

#include <openxr/openxr_reflection.h>

namespace osmara::xr {

static std::string NameOf(XrResult result)
{
#define ROW(name, value) {name, #name},
    static constexpr std::pair<XrResult, const char*> names[] = {XR_LIST_ENUM_XrResult(ROW)};
#undef ROW
    for (const auto& [known, name] : names)
        if (known == result)
            return name;
    return std::to_string(result);
}

Failure::Failure(const char* call, XrResult result) : runtime_error(call + (": " + NameOf(result))), result(result) {}

DevicePose ToPose(const XrPosef& pose)
{
    const auto& [turn, position] = pose;
    return {{position.x, position.y, position.z}, {turn.w, turn.x, turn.y, turn.z}, true};
}

DevicePose LocateSpace(XrSpace space, XrSpace base, XrTime time)
{
    constexpr XrSpaceLocationFlags both =
        XR_SPACE_LOCATION_POSITION_VALID_BIT | XR_SPACE_LOCATION_ORIENTATION_VALID_BIT;
    auto location = Record<XrSpaceLocation>(XR_TYPE_SPACE_LOCATION);
    if (time <= 0 || XR_FAILED(xrLocateSpace(space, base, time, &location)) || (location.locationFlags & both) != both)
        return {};
    return ToPose(location.pose);
}

}
