// dicom_archive ARCHIVE [FOLDER ID DESCRIPTION]: removes leftovers from the archive, as the viewer does at its start,
// archives every study below the folder, and prints the archive as the viewer would load it. The exit code is 1 if a
// study could not be archived.
#include "dicom/list/DicomDirectory.h"
#include "dicom/list/FolderImport.h"
#include "dicom/list/ImportDicomImage.h"
#include "dicom/list/ImportDicomPatient.h"
#include "dicom/list/ImportDicomSeries.h"
#include "dicom/list/ImportDicomStudy.h"
#include "platform/Files.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmdata/dcdeftag.h>

#include <filesystem>
#include <iostream>

using namespace osmara;

namespace {

String InnerFolder(const char* argument)
{
    return FromNativePath((std::filesystem::absolute(argument) / "").parent_path());
}

std::shared_ptr<DicomDirectory> Load(const String& archive)
{
    const auto directory = std::make_shared<DicomDirectory>();
    directory->LoadArchiveFolder(archive);
    return directory;
}

bool ArchiveAll(const String& archive, const String& folder, const String& id, const String& description)
{
    const auto disc = std::make_shared<DicomDirectory>();
    ImportFolder(disc, folder);
    bool areAllArchived = true;
    for (const auto& patient : disc->GetPatients())
        for (const auto& study : patient->GetChildren())
            if (ArchiveProgress progress;
                DicomDirectory::SaveArchive(*study, archive, id, description, &progress).empty()) {
                std::cerr << progress.failure << "\n";
                areAllArchived = false;
            }
    return areAllArchived;
}

void Print(const DicomDirectory& archive)
{
    for (const auto& patient : archive.GetPatients()) {
        std::cout << "patient\t" << patient->GetTag(DCM_PatientID) << "\t" << patient->GetTag(DCM_PatientName) << "\n";
        for (const auto& series : patient->GetChild(0)->GetSeries())
            for (const auto& image : series->GetImages())
                std::cout << "image\t" << series->GetTag(DCM_SeriesInstanceUID) << "\t" << NativePath(image->GetPath())
                          << "\n";
    }
}

}

int main(int argc, char** argv)
{
    if (argc != 2 && argc != 5) {
        std::cerr << "dicom_archive ARCHIVE [FOLDER ID DESCRIPTION]\n";
        return 2;
    }
    const String archive = InnerFolder(argv[1]);
    Load(archive);
    const bool isGood = argc == 2 || ArchiveAll(archive, InnerFolder(argv[2]), argv[3], argv[4]);
    Print(*Load(archive));
    return isGood ? 0 : 1;
}
