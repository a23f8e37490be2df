#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"
#include "views/SettingsBindings.h"

#include <array>
#include <vector>

namespace osmara {

class BasicVolumeTexture;
class BodyArea;
class RegisteredScans;
class Registration2DView;
struct FeatureTable;

// The form in which the user registers one scan to another, usually to the first one of the set. RegisteredScans shows
// the two.
class VolumeRegistrationForm : public Form {
public:
    VolumeRegistrationForm(String name, int top, int left, int width, int height);
    ~VolumeRegistrationForm() override;
    void Connect() override;

    virtual void OpenForVolume(const std::shared_ptr<BasicVolumeTexture>& volume);   // main thread

    void Hide() override;
    void OnUpdate() override;

private:
    using Volumes = std::vector<std::shared_ptr<BasicVolumeTexture>>;

    void BeginRegistration(const std::shared_ptr<BasicVolumeTexture>& movedScan);
    void EndRegistration();
    void MoveViewsToDistantScans();
    void ZoomOutToDistantScans();
    double FindZoomToShowAll(const Volumes& distantVolumes, const BodyArea& area) const;

    const std::array<std::shared_ptr<Registration2DView>, 3> views;
    SettingsBindings bindings;

    // Only used on the main thread
    std::unique_ptr<RegisteredScans> registration;   // null while no scan is being registered
    bool wereSomeFarApart = false;   // in the last frame, some visible scans were far from the moved one
};

inline Instance<VolumeRegistrationForm> VolumeRegistrationFormInstance;

void RegisterSelectedVolume();   // any thread

void AddVolumeRegistration(FeatureTable& table);

}
