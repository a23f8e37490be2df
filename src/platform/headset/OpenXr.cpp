#include "platform/headset/OpenXr.h"

#include <openxr/openxr_reflection.h>

namespace osmara::xr {

// "XR_ERROR_SESSION_LOST", or the number of a result that is newer than our header of OpenXR.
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
    const auto& [orientation, position] = pose;
    constexpr bool isValid = true;
    return {{position.x, position.y, position.z},
            {orientation.w, orientation.x, orientation.y, orientation.z},   // glm's order
            isValid};
}

// Returns the pose of `space` in the coordinates of `base`. It is not valid if the runtime knows only a part of it, or
// if there is no time yet.
DevicePose LocateSpace(XrSpace space, XrSpace base, XrTime time)
{
    if (time <= 0)
        return {};
    auto location = MakeStruct<XrSpaceLocation>(XR_TYPE_SPACE_LOCATION);
    if (XR_FAILED(xrLocateSpace(space, base, time, &location)))
        return {};
    constexpr XrSpaceLocationFlags completePose =
        XR_SPACE_LOCATION_POSITION_VALID_BIT | XR_SPACE_LOCATION_ORIENTATION_VALID_BIT;
    const bool isComplete = (location.locationFlags & completePose) == completePose;
    return isComplete ? ToPose(location.pose) : DevicePose();
}

}
