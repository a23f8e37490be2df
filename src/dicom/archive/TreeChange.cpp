#include "dicom/archive/TreeChange.h"

#include "dicom/ImportDicomImage.h"
#include "dicom/ImportDicomPatient.h"
#include "dicom/ImportDicomSeries.h"
#include "dicom/ImportDicomStudy.h"
#include "dicom/archive/ArchiveIndex.h"
#include "foundation/Log.h"

#include <filesystem>

namespace osmara {

namespace {

bool HasFilesIn(const ImportDicomPatient& patient, const String& folder)
{
    for (const auto& series : patient.GetChild(0)->GetSeries())
        if (const auto image = series->GetChild(0); image && image->GetPath().starts_with(folder))
            return true;
    return false;
}

}

TreeChange::TreeChange(ResolvedFolder archive, String key, String tree)
    : archive(std::move(archive)), key(std::move(key)), tree(std::move(tree))
{
}

std::string TreeChange::NotePath() const
{
    return archive.Real(".change-" + key + "-" + tree);
}

bool TreeChange::Begin() const
{
    return AppendToFile(NotePath(), "") && FlushToDisk(archive.Real()) && MakeFolders(archive.Real(key));
}

void TreeChange::Complete() const
{
    const std::string patientFolder = archive.Real(key);
    for (const FolderEntry& entry : ListFolder(patientFolder))
        if (entry.name != tree && !DeleteTree(patientFolder + "/" + entry.name)) {
            Log("The replaced study " + archive.Inner(key) + "\\" + entry.name + " cannot be deleted");
            return;   // the next start tries again
        }
    FlushToDisk(patientFolder);
    RemoveFile(NotePath());
}

void TreeChange::Undo() const
{
    if (!DeleteTree(archive.Real(key + "\\" + tree)))
        return;
    if (std::error_code notEmpty; std::filesystem::is_directory(archive.Real(key), notEmpty))
        std::filesystem::remove(archive.Real(key), notEmpty);
    RemoveFile(NotePath());
}

void TreeChange::Settle(const String& folder, const String& entry)
{
    constexpr size_t keyLength = 40;
    const std::string_view prefix = ".change-";
    if (!entry.starts_with(prefix))
        return;
    const String key = entry.Substring(prefix.size(), keyLength), tree = entry.Substring(prefix.size() + keyLength + 1);
    const auto isPlain = [](const String& name) {
        return !name.empty() && name[0] != '.' && name.find_first_not_of("0123456789ABCDEF.-") == String::npos;
    };
    if (!isPlain(key) || !isPlain(tree))
        return;

    const TreeChange change(ResolvedFolder(folder), key, tree);
    if (!PathExists(change.archive.Real(key + ".xml")))
        return change.Undo();
    // With an index that cannot be read, nobody knows which tree counts: both stay.
    if (const auto patient = ReadArchiveIndex(folder, change.archive.Inner(key + ".xml")))
        HasFilesIn(*patient, folder + "\\" + key + "\\" + tree + "\\") ? change.Complete() : change.Undo();
}

}
