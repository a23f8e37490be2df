#pragma once

#include <array>
#include <memory>
#include <vector>

namespace osmara {

class BasicVolumeTexture;

// A scan that the user moves, and the scan to which it is registered. While this object exists, the first one is blue,
// the other one is yellow, and the rest of the volumes is hidden. Its destructor gives all volumes their own colours
// back, and shows those that were visible before, except where the user has shown or hidden some in the meantime. Main
// thread only.
class RegisteredScans {
public:
    explicit RegisteredScans(std::shared_ptr<BasicVolumeTexture> movedScan);   // must belong to a set
    ~RegisteredScans();
    RegisteredScans(const RegisteredScans&) = delete;
    RegisteredScans& operator=(const RegisteredScans&) = delete;

    const std::shared_ptr<BasicVolumeTexture> movedScan;
    std::shared_ptr<BasicVolumeTexture> FindReferenceScan() const;   // null if there is none

    // Call this in each frame with the volumes of the set: it hides new ones, and colours the two scans again if
    // something has restored their own colours.
    void Update(const std::vector<std::shared_ptr<BasicVolumeTexture>>& volumes);

private:
    void ShowOnlyThese(const std::vector<std::shared_ptr<BasicVolumeTexture>>& volumes);
    void Colour();
    std::array<unsigned, 2> GetColourTableVersions() const;
    bool WasVisibleBefore(const std::shared_ptr<BasicVolumeTexture>& volume) const;

    std::vector<std::weak_ptr<BasicVolumeTexture>> visibleBefore;   // the registration began
    std::vector<const BasicVolumeTexture*> volumeList;              // at the last ShowOnlyThese; never dereferenced
    std::array<unsigned, 2> colourTableVersions{};                  // at the last Colour
};

}
