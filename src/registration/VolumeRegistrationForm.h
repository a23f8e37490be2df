#pragma once

#include "foundation/Instance.h"
#include "gui/forms/Form.h"
#include "views/SettingsBindings.h"

#include <array>
#include <vector>

namespace osmara {

class BasicVolumeTexture;
class Registration2DView;
class VolumeTexture;
struct FeatureTable;

// Lays one scan on the first of its set, by hand. While it is open the first is yellow and the other blue, and the rest
// is hidden. Then what was in sight before is so again, but for what the user has shown or hidden himself.
class VolumeRegistrationForm : public Form {
public:
    VolumeRegistrationForm(String name, int top, int left, int width, int height);
    void Connect() override;

    virtual void OpenForVolume(const std::shared_ptr<BasicVolumeTexture>& volume);   // main thread

    void Hide() override;
    void OnUpdate() override;

private:
    void ShowBoth(const std::vector<std::shared_ptr<BasicVolumeTexture>>& volumes);
    void ShowAsBefore(const VolumeTexture& set);
    void Colour(BasicVolumeTexture& moving);
    void LookAtBoth();
    void KeepBothInSight();
    void OnClose();

    const std::array<std::shared_ptr<Registration2DView>, 3> views;   // they hold the moving scan
    SettingsBindings bindings;

    // Main thread
    bool areSomeApart = false;                           // of those in sight from the moving one
    std::array<unsigned, 2> colouredVersions{};          // of the two scans' tables
    std::vector<const BasicVolumeTexture*> shownAmong;   // the list as it was then; only compared
    std::vector<std::weak_ptr<BasicVolumeTexture>> shownBefore;
};

inline Instance<VolumeRegistrationForm> VolumeRegistrationFormInstance;

void RegisterSelectedVolume();   // any thread

void AddVolumeRegistration(FeatureTable& table);

}
