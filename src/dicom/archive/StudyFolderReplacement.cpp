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

bool HasFilesIn(const ImportDicomPatient& patient, const String& folder)
{
    for (const auto& series : patient.GetChild(0)->GetSeries())
        if (const auto image = series->GetChild(0); image && image->GetPath().starts_with(folder))
            return true;
    return false;
}

}

StudyFolderReplacement::StudyFolderReplacement(ResolvedFolder archive, String key, String folderName)
    : archive(std::move(archive)), key(std::move(key)), folderName(std::move(folderName)),
      note(this->archive.AsNativePath(".change-" + this->key + "-" + this->folderName)),
      patientFolder(this->archive.AsNativePath(this->key)), indexPath(this->archive.AsNativePath(this->key + ".xml"))
{
}

void StudyFolderReplacement::Begin() const
{
    ThrowSystemErrorUnless(AppendToFile(note, "") && FlushToDisk(archive.AsNativePath()),
                           "no note of the change can be written");
    ThrowSystemErrorUnless(MakeFolders(patientFolder), "its folder cannot be made");
}

void StudyFolderReplacement::Make(const std::string& newTree, const String& index) const
{
    const String indexFile = archive.AsPath(key + ".xml");
    const bool isNew = !PathExists(indexPath);
    FileReplacement formerIndex(indexFile);   // a copy, to restore the index if a step fails
    if (!isNew)
        std::filesystem::copy_file(indexPath, formerIndex.TemporaryPath());

    bool isMoved = false, isIndexed = false;
    try {
        Begin();
        isMoved = RenameFile(newTree, patientFolder + "/" + folderName);
        ThrowSystemErrorUnless(isMoved, "its folder cannot be put in place");
        ThrowSystemErrorUnless(FlushToDisk(patientFolder) && FlushToDisk(archive.AsNativePath()),
                               "its folder did not reach the disk");
        isIndexed = ReplaceFile(indexFile, index);
        ThrowSystemErrorUnless(isIndexed, "its index cannot be written");
        ThrowSystemErrorUnless(FlushToDisk(archive.AsNativePath()), "its index did not reach the disk");
    } catch (const std::exception& error) {
        if (!isIndexed || (isNew ? RemoveFile(indexPath) : formerIndex.Commit())) {
            Undo(isMoved);
            throw;
        }
        Log(String("The study is archived, but a power cut may undo it: ") + error.what());
        return;   // when the program next starts, it finishes or undoes this, depending on the index on the disk
    }
    Complete();
}

void StudyFolderReplacement::Complete() const
{
    std::error_code error;
    for (const FolderEntry& entry : ListFolder(patientFolder, error))
        if (entry.name != folderName && !DeleteTree(patientFolder + "/" + entry.name))
            error = std::make_error_code(std::errc::io_error);
    if (error) {
        Log("The study that was replaced in " + archive.AsPath(key) + " cannot be deleted");
        return;   // the program tries again when it next starts
    }
    FlushToDisk(patientFolder);
    RemoveFile(note);
}

void StudyFolderReplacement::Undo(bool isThere) const
{
    if (isThere && !DeleteTree(patientFolder + "/" + folderName))
        return;   // the program tries again when it next starts
    if (std::error_code notEmpty; std::filesystem::is_directory(patientFolder, notEmpty))
        std::filesystem::remove(patientFolder, notEmpty);
    RemoveFile(note);
}

void StudyFolderReplacement::RecoverInterrupted(const String& folder, const String& entry)
{
    constexpr size_t keyLength = 40;
    const std::string_view prefix = ".change-";
    if (!entry.starts_with(prefix))
        return;
    const String key = entry.Substring(prefix.size(), keyLength),
                 folderName = entry.Substring(prefix.size() + keyLength + 1);
    const auto isPlain = [](const String& name) {
        return !name.empty() && name[0] != '.' && name.find_first_not_of("0123456789ABCDEF.-") == String::npos;
    };
    if (!isPlain(key) || !isPlain(folderName))
        return;

    const StudyFolderReplacement change(ResolvedFolder(folder), key, folderName);
    if (!PathExists(change.indexPath))
        return change.Undo(true);
    // If the index cannot be read, it is unknown which folder is valid, so both are kept.
    if (const auto patient = ReadArchiveIndex(folder, change.archive.AsPath(key + ".xml")))
        HasFilesIn(*patient, folder + "\\" + key + "\\" + folderName + "\\") ? change.Complete() : change.Undo(true);
}

}
