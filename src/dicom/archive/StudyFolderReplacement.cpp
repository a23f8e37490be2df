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

namespace osmara {

namespace {

// Whether an archived patient's images are in this folder, whose path ends with a backslash.
bool HasFilesIn(const ImportDicomPatient& patient, const String& folder)
{
    const auto study = patient.GetChild(0);   // an index lists only one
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
      note(this->archive.AsNativePath(".change-" + this->key + "-" + this->folderName)),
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

// Puts the new folder beside the old one, then writes the index, which decides which of them is valid, and then deletes
// the old one. Each step is on the disk before the next one begins. If a step fails, restores the archive and throws.
void StudyFolderReplacement::MoveIntoPlace(const std::string& newTree, const String& index) const
{
    const String indexFile = archive.AsPath(key + ".xml");
    const bool hasFormerIndex = PathExists(indexPath);
    FileReplacement formerIndex(indexFile);   // a copy, to restore the index if a step fails
    if (hasFormerIndex)
        std::filesystem::copy_file(indexPath, formerIndex.TemporaryPath());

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
        bool isFormerIndexValid = !isIndexWritten;
        if (isIndexWritten)
            isFormerIndexValid = hasFormerIndex ? formerIndex.Commit() : RemoveFile(indexPath);
        if (isFormerIndexValid) {
            Undo(isFolderInPlace);
            throw;
        }
        Log(String("The study is archived, but a power cut may undo it: ") + error.what());
        return;   // when the program next starts, it finishes or undoes this, depending on the index on the disk
    }
    Complete();
}

// Deletes all but the new folder from the patient's folder. Deletes the note only if that succeeds: otherwise the
// program tries again when it next starts.
void StudyFolderReplacement::Complete() const
{
    std::error_code error;
    for (const FolderEntry& entry : ListFolder(patientFolder, error)) {
        const bool isOld = entry.name != folderName;
        if (isOld && !DeleteTree(patientFolder + "/" + entry.name))
            error = std::make_error_code(std::errc::io_error);
    }
    if (error) {
        Log("The study that was replaced in " + archive.AsPath(key) + " cannot be deleted");
        return;
    }
    FlushToDisk(patientFolder);
    RemoveFile(note);
}

// Deletes the new folder, if it is in place, and then the note. The index must be the old one again.
void StudyFolderReplacement::Undo(bool isFolderInPlace) const
{
    if (isFolderInPlace && !DeleteTree(patientFolder + "/" + folderName))
        return;   // the program tries again when it next starts

    // The patient's folder stays if it contains an older copy of the study.
    std::error_code ignoredError;
    if (std::filesystem::is_directory(patientFolder, ignoredError))
        std::filesystem::remove(patientFolder, ignoredError);
    RemoveFile(note);
}

// Called for each entry of the archive's folder. Those that begin with ".change-" are the notes of interrupted changes,
// and are named by the study's key and its new folder.
void StudyFolderReplacement::RecoverInterrupted(const String& folder, const String& entry)
{
    const std::string_view prefix = ".change-";
    if (!entry.starts_with(prefix))
        return;
    constexpr size_t keyLength = 40;   // of a SHA-1 digest, which a hyphen follows
    const String key = entry.Substring(prefix.size(), keyLength);
    const String folderName = entry.Substring(prefix.size() + keyLength + 1);
    const auto isSafeName = [](const String& name) {
        return !name.empty() && name[0] != '.' && name.find_first_not_of("0123456789ABCDEF.-") == String::npos;
    };
    if (!isSafeName(key) || !isSafeName(folderName))
        return;

    const StudyFolderReplacement change(ResolvedFolder(folder), key, folderName);
    constexpr bool mayFolderBeInPlace = true;
    if (!PathExists(change.indexPath)) {
        change.Undo(mayFolderBeInPlace);
        return;
    }
    const auto patient = ReadArchiveIndex(folder, change.archive.AsPath(key + ".xml"));
    if (!patient)   // it is unknown which folder is valid, so both are kept
        return;
    const bool isNewIndex = HasFilesIn(*patient, folder + "\\" + key + "\\" + folderName + "\\");
    if (isNewIndex)
        change.Complete();
    else
        change.Undo(mayFolderBeInPlace);
}

}
