#pragma once

#include "foundation/String.h"

#include <glm/vec3.hpp>

#include <memory>
#include <vector>

namespace osmara {

class ImportDicomStudy;

// The patient and the study to which images belong, as stored in the scanner's files. Everything on a scan belongs to
// the scan's patient.
//
// A patient is identified by ID, name and birth date together: if one of them differs, it is another patient. If ID or
// name is missing, as after anonymising, each study counts as another patient's. Files without patient data, such as
// NIfTI files, never do.
struct StudyIdentity {
    String patientDigest;   // a digest of ID, name and birth date (see PatientKey)

    // For display, and for files that are added to the study. In an archived study, the user typed the ID and the name.
    String patientId, patientName, patientSex;
    String studyUid, studyId, studyDate, studyTime, studyDescription, accessionNumber;
    String studyFolder;   // the first folder that contains the study's files; empty for an archived study
    // Null once no list contains the study any more. A strong pointer would keep all its records in memory.
    std::weak_ptr<ImportDicomStudy> study;

    bool IsOfSamePatient(const StudyIdentity& other) const;
    bool IsOfOtherPatient(const StudyIdentity& other) const;
};

// Identifies a scan in the scene. Everything that is made from the scan points to the same identity: filter results,
// stencils, curves, reports, and questions that wait for an answer. `FindScan` returns the scan of an identity, and
// null after it was closed. If the same images are imported again, they get another identity.
//
// A loader fills in the identity before other code uses the volume. It copies the values from the files, because the
// lists of series may be cleared long before the scan is closed.
struct ScanIdentity : StudyIdentity {
    // `hash` identifies the scan in saved alignments. If the loader leaves it empty, both are taken from the volume.
    String name, hash;
    bool isMask = false;        // a mask or an atlas: a volume file that labels parts of a scan
    bool isTissueMap = false;   // a volume file with the fraction of a tissue in each voxel, computed from a scan
    // False if its file contains no position: all such volumes have the same default position.
    bool hasPosition = true;
    String folder;   // of the volume file, for the user

    // From the scanner's images. All of these are empty for other volumes, such as a NIfTI file or the template's own
    // image, and so are the patient's fields.
    String seriesUid, frameOfReferenceUid;
    String acquisitionTime;   // for the user, such as "2026-12-14 09:30:00": the study's day, and the series' time
    String seriesNumber;

    struct Slice {
        String sopClassUid, sopInstanceUid;
        glm::dvec3 positionMm{0};   // of the image's first pixel, in patient coordinates
        int frame = 0;              // frame number if several images have the same UID, from 1

        bool operator==(const Slice&) const = default;
    };
    std::vector<Slice> slices;   // in the volume's order
    bool areResampled = false;   // the slices are unevenly spaced, and were resampled to even ones for the volume

    // Doses and structures of a plan have an identity of their own. This is the identity of the scan to which they
    // belong; null for everything else.
    std::shared_ptr<const ScanIdentity> planningScan;
    // For a plan's structure: the UID of the structure set that contains it, and behind it perhaps that of another set
    // whose doses it also uses. For a dose: the UIDs of the sets on which its plans are based.
    std::vector<String> structureSetUids;
    bool hasOtherFrameOfReference =
        false;   // not in the scan's frame of reference: shown, but never used for calculations

    bool IsFromScanner() const { return !GetUnderlyingScan().slices.empty(); }
    const ScanIdentity& GetUnderlyingScan() const { return planningScan ? planningScan->GetUnderlyingScan() : *this; }
    bool IsOfSameScan(const ScanIdentity& other) const { return &GetUnderlyingScan() == &other.GetUnderlyingScan(); }

    // Whether the two scans have the same patient coordinates. This doesn't check that they show the same patient.
    bool SharesFrameOfReferenceWith(const ScanIdentity& other) const
    {
        return !frameOfReferenceUid.empty() && frameOfReferenceUid == other.frameOfReferenceUid;
    }
    // Whether the contours and doses of one scan are also valid on the other, and may be used for calculations there.
    bool CanShareContoursWith(const ScanIdentity& other) const
    {
        return IsOfSameScan(other) ||
               (GetUnderlyingScan().SharesFrameOfReferenceWith(other.GetUnderlyingScan()) && IsOfSamePatient(other));
    }
};

}
