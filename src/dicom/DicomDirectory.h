#pragma once

#include "foundation/Mutex.h"
#include "foundation/String.h"

#include <boost/signals2/signal.hpp>

#include <map>
#include <memory>
#include <utility>
#include <vector>

class DcmDataset;

namespace osmara {

class ImportDicomPatient;
class ImportDicomSeries;

// A collection of imported patients: the root of the tree patient, study, series, image. Always held by a shared
// pointer. Clearing a collection means putting a new one in its place.
class DicomDirectory : public std::enable_shared_from_this<DicomDirectory> {
public:
    DicomDirectory();

    // Files one instance; several threads may do so at once. LoadDatasetHeader gives the dataset, which belongs to the
    // collection from here on. New records are announced on this thread when all of them are in place, innermost
    // first. Never call it on the main thread while files arrive: it waits for the others.
    void AddFile(const std::shared_ptr<DcmDataset>& dataset, const String& path);

    // Both texts must match exactly.
    std::shared_ptr<ImportDicomPatient> FindPatient(const String& id, const String& name) const;
    std::shared_ptr<ImportDicomSeries> FindSeries(const String& seriesInstanceUid) const;
    std::vector<std::shared_ptr<ImportDicomPatient>> GetPatients() const;

    // Emitted on the adding thread after the patient joined the list. A listener that looks through the list may meet
    // a patient there before it is told of it.
    boost::signals2::signal<void(std::shared_ptr<ImportDicomPatient>)> PatientAdded;

private:
    void Append(const std::shared_ptr<ImportDicomPatient>& patient);

    Mutex addLock;               // makes finding or creating a record one step; held for the whole of AddFile
    mutable Mutex patientLock;   // guards patients and patientsByName
    std::vector<std::shared_ptr<ImportDicomPatient>> patients;
    std::map<std::pair<String, String>, std::shared_ptr<ImportDicomPatient>> patientsByName;   // ID, name
};

}
