#include "dicom/archive/StudyFolderReplacement.h"

#include "dicom/archive/ArchiveIndex.h"
#include "dicom/archive/ThrowSystemErrorUnless.h"
#include "dicom/list/ImportDicomImage.h"
#include "dicom/list/ImportDicomPatient.h"
#include "dicom/list/ImportDicomSeries.h"
#include "dicom/list/ImportDicomStudy.h"
#include "foundation/FileReplacement.h"
#include "foundation/Log.h"
#include "platform/Folders.h"

#include <filesystem>
#include <optional>

namespace osmara {

namespace {

// The note's name contains everything that is needed to complete or undo a change after an interruption.
constexpr char notePrefix[] = ".change-";

String MakeNoteName(const String& key, const String& folderName)
{
    return notePrefix + key + "-" + folderName;
}

struct InterruptedChange {
    String key, folderName;
};

// The inverse of MakeNoteName. Nullopt if this is not the name of a note. Refuses names that could lead to another
// folder, because what they name may be deleted.
std::optional<InterruptedChange> ParseNoteName(const String& entry)
{
    const std::string_view prefix = notePrefix;
    if (!entry.starts_with(prefix))
        return std::nullopt;
    constexpr size_t keyLength = 40;   // of a SHA-1 digest, which a hyphen follows
    const String key = entry.Substring(prefix.size(), keyLength);
    const String folderName = entry.Substring(prefix.size() + keyLength + 1);
    const auto isSafeName = [](const String& name) {
        return !name.empty() && name[0] != '.' && name.find_first_not_of("0123456789ABCDEF.-") == String::npos;
    };
    if (!isSafeName(key) || !isSafeName(folderName))
        return std::nullopt;
    return InterruptedChange{key, folderName};
}

// Whether an archived patient's images are in this folder, whose path ends with a backslash.
bool HasFilesIn(const ImportDicomPatient& patient, const String& folder)
{
    const auto study = patient.GetChild(0);   // an index lists exactly one
    for (const auto& series : study->GetSeries()) {
        const auto image = series->GetChild(0);   // all images of a study are in the same folder
        if (image && image->GetPath().starts_with(folder))
            return true;
    }
    return false;
}

}

StudyFolderReplacement::StudyFolderReplacement(ResolvedFolder archive, String key, String folderName)
    : archive(std::move(archive)), key(std::move(key)), folderName(std::move(folderName)),
      note(this->archive.AsNativePath(MakeNoteName(this->key, this->folderName))),
      patientFolder(this->archive.AsNativePath(this->key)), indexPath(this->archive.AsNativePath(this->key + ".xml"))
{
}

// Writes the note by which an interrupted change is recognised later. Throws if that is impossible.
void StudyFolderReplacement::Begin() const
{
    const bool isNoteWritten = AppendToFile(note, "") && FlushToDisk(archive.AsNativePath());
    ThrowSystemErrorUnless(isNoteWritten, "no note of the change can be written");
    ThrowSystemErrorUnless(MakeFolders(patientFolder), "its folder cannot be made");
}

// The steps of a change, each of which is on the disk before the next one begins:
// 1. Begin writes the note. From now on, an interrupted change is completed or undone when the program next starts.
// 2. The new folder is put beside the old one.
// 3. The new index is written. It names the new folder, which makes that the valid one.
// 4. Complete deletes the old folder and the note.
// If one of the first three steps fails, restores the archive and throws. But if the former index cannot be restored,
// the new one stays, and nothing is thrown.
void StudyFolderReplacement::MoveIntoPlace(const std::string& newTree, const String& index) const
{
    const String indexFile = archive.AsPath(key + ".xml");
    const bool hasFormerIndex = PathExists(indexPath);
    FileReplacement indexBackup(indexFile);   // a copy of the former index; Commit puts it back into place
    if (hasFormerIndex)
        std::filesystem::copy_file(indexPath, indexBackup.TemporaryPath());

    bool isFolderInPlace = false, isIndexWritten = false;
    try {
        Begin();

        isFolderInPlace = RenameFile(newTree, patientFolder + "/" + folderName);
        ThrowSystemErrorUnless(isFolderInPlace, "its folder cannot be put in place");
        const bool isFolderOnDisk = FlushToDisk(patientFolder) && FlushToDisk(archive.AsNativePath());
        ThrowSystemErrorUnless(isFolderOnDisk, "its folder did not reach the disk");

        isIndexWritten = ReplaceFile(indexFile, index);
        ThrowSystemErrorUnless(isIndexWritten, "its index cannot be written");
        ThrowSystemErrorUnless(FlushToDisk(archive.AsNativePath()), "its index did not reach the disk");
    } catch (const std::exception& error) {
        bool isFormerIndexInPlace = !isIndexWritten;
        if (isIndexWritten)
            isFormerIndexInPlace = hasFormerIndex ? indexBackup.Commit() : RemoveFile(indexPath);
        if (isFormerIndexInPlace) {
            Undo(isFolderInPlace);
            throw;
        }
        // The new index stays, and so the new folder does, too. When the program next starts, it completes or undoes
        // the change, depending on which index is on the disk.
        Log(String("The study is archived, but a power cut may undo it: ") + error.what());
        return;
    }
    Complete();
}

// The last step of a change, when the index names the new folder: deletes all other folders of the patient, and then
// the note. If a folder cannot be deleted, the note stays, so that the program tries again when it next starts.
void StudyFolderReplacement::Complete() const
{
    std::error_code listingError;
    bool areOldFoldersDeleted = true;
    for (const FolderEntry& entry : ListFolder(patientFolder, listingError)) {
        const bool isOld = entry.name != folderName;
        if (isOld && !DeleteTree(patientFolder + "/" + entry.name))
            areOldFoldersDeleted = false;
    }
    if (listingError || !areOldFoldersDeleted) {
        Log("The study that was replaced in " + archive.AsPath(key) + " cannot be deleted");
        return;
    }
    FlushToDisk(patientFolder);
    RemoveFile(note);
}

// Undoes a change whose index was not written, or was replaced by the old one again: deletes the new folder, if it is
// in place, and then the note. If the folder cannot be deleted, the note stays, so that the program tries again when it
// next starts.
void StudyFolderReplacement::Undo(bool isFolderInPlace) const
{
    if (isFolderInPlace && !DeleteTree(patientFolder + "/" + folderName))
        return;

    // Only removes the patient's folder if it is empty, and so contains no older copy of the study.
    std::error_code ignoredError;
    if (std::filesystem::is_directory(patientFolder, ignoredError))
        std::filesystem::remove(patientFolder, ignoredError);
    RemoveFile(note);
}

// Returns which of the two folders the index names: the former one of the study, or the new one of this change.
StudyFolderReplacement::ValidFolder StudyFolderReplacement::FindValidFolder(const String& archiveFolder) const
{
    const bool hasIndex = PathExists(indexPath);
    if (!hasIndex)   // the study was not archived before, and the change has not reached its index yet
        return ValidFolder::Former;
    const auto patient = ReadArchiveIndex(archiveFolder, archive.AsPath(key + ".xml"));
    const bool isIndexDamaged = !patient;
    if (isIndexDamaged)
        return ValidFolder::Unknown;
    const String newFolder = archiveFolder + "\\" + key + "\\" + folderName + "\\";
    return HasFilesIn(*patient, newFolder) ? ValidFolder::New : ValidFolder::Former;
}

// Called for each entry of the archive's folder when the program starts. If the entry is the note of an interrupted
// change, deletes the folder that is no longer valid, and the note.
void StudyFolderReplacement::RecoverInterrupted(const String& folder, const String& entry)
{
    const auto interrupted = ParseNoteName(entry);
    if (!interrupted)
        return;
    const StudyFolderReplacement change(ResolvedFolder(folder), interrupted->key, interrupted->folderName);
    constexpr bool mayFolderBeInPlace = true;
    switch (change.FindValidFolder(folder)) {
    case ValidFolder::New:
        change.Complete();
        break;
    case ValidFolder::Former:
        change.Undo(mayFolderBeInPlace);
        break;
    case ValidFolder::Unknown:   // so both folders are kept
        break;
    }
}

}
