#pragma once

#include "template/Alignment.h"

#include <functional>
#include <optional>

namespace osmara {

class AlignmentFiles;
class BasicVolumeTexture;
class Registrations;
struct TemplateGeometry;

// How templates and scans lay on one another when they were there last. A scan is found by its voxels and by where its
// images say that they lie, whatever it is called and wherever it comes from.
//
// What a hand has laid is kept for the scan, and also for its examination: there it is found for every other series
// that has none of its own, and for scans that were laid on one of that examination.
class StoredAlignments {
public:
    StoredAlignments(AlignmentFiles& files, const Registrations& registrations)
        : files(files), registrations(registrations)
    {
    }

    struct Placement {
        TemplatePlacement bodyArea;   // with the views
        glm::dmat4 sceneFromPatient{1};
        String hand;         // whose gesture laid it; empty where nobody has
        bool isOwn = true;   // or that of its examination

        glm::dmat4 PatientFromTemplate(const glm::dvec3& extentMm) const;
    };
    static Placement Unaligned(const BasicVolumeTexture& scan);   // its first corner lies on the template's

    // As it was left. `FindByHand` gives nothing where no hand has laid anything. A template that would miss the scan
    // is not taken from its examination: that shows another part of the patient, or was never laid where it belongs.
    // Unless it `mayMiss`, since a hand is just dragging it.
    Placement Find(BasicVolumeTexture& scan, const TemplateGeometry& area) const;
    std::optional<Placement> FindByHand(BasicVolumeTexture& scan, const TemplateGeometry& area,
                                        bool mayMiss = false) const;
    std::optional<Alignment::Thresholds> FindWindow(BasicVolumeTexture& scan) const;

    // For the scan itself. What is not given stays as it is.
    void Save(BasicVolumeTexture& scan, int bodyArea, const std::optional<Placement>& placement,
              const std::optional<Alignment::Thresholds>& window) const;
    void KeepAside(const BasicVolumeTexture& scan) const;   // what is there now, when the scan is saved next

    // Only in the place of what is there and may go. For the scan itself where a hand has laid something on it, or else
    // for its examination.
    void SaveAlong(BasicVolumeTexture& scan, int bodyArea, const Placement& placement,
                   const std::function<bool(const Placement& there)>& mayGo) const;
    // For its examination, and for those that this one was laid on; null where nothing is kept yet.
    void Share(const BasicVolumeTexture& scan, int bodyArea, const Placement& placement,
               const std::function<bool(const Placement* there)>& mayGo) const;

    // Another one when there is something new to save.
    static String ToText(const BasicVolumeTexture& scan, const Placement& placement,
                         const Alignment::Thresholds& window);

private:
    Alignment Read(BasicVolumeTexture& scan) const;

    AlignmentFiles& files;
    const Registrations& registrations;
};

}
