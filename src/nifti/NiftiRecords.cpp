#include "nifti/NiftiRecords.h"

#include "foundation/FileList.h"
#include "foundation/Log.h"
#include "foundation/Parallel.h"
#include "foundation/Paths.h"
#include "platform/Memory.h"

#include <algorithm>

namespace osmara {

// Reads the whole file once, but keeps only its middle slice. Returns null if the file is no volume, or can't be used.
std::shared_ptr<NiftiFile> NiftiFile::Open(const String& path, const String& name, const StopFlag& isStopped)
{
    VolumeReading preview = ReadVolumeFile(path, KeptVoxels::MiddleSlice, isStopped);
    const bool isUsable = preview.image != nullptr;
    const bool hasRemark = !preview.remark.empty();   // a warning, or the reason why the file can't be used
    if (hasRemark)
        Log(path + (isUsable ? " is read, but " : " is not read: ") + preview.remark);
    if (!isUsable)
        return nullptr;
    return std::shared_ptr<NiftiFile>(new NiftiFile(path, name, std::move(preview)));
}

String NiftiFile::GetShownName() const
{
    return PathForDisplay(name).Trim('/');
}

// Returns why the file can't be read now; "" if nothing speaks against it. The reason doesn't contain the path, so that
// a message can list files with the same reason together: the masks of a hundred organs may have been on a removed
// stick.
static String FindObstacle(const String& path, double voxelCount)
{
    constexpr double bytesPerVoxel = 4 * sizeof(float);   // volume, texture, and as much again to work with them
    if (!FileExists(path))
        return "no longer there";
    return HasMemoryFor(bytesPerVoxel * voxelCount) ? "" : "the memory has no room";
}

// Reads all voxels. If there is no image, the remark contains the reason, which may be shown to the user.
VolumeReading NiftiFile::Read(const StopFlag& isStopped) const
{
    const double voxelCount = double(preview.image->GetLargestPossibleRegion().GetNumberOfPixels());
    const String obstacle = FindObstacle(path, voxelCount);
    VolumeReading reading;
    if (obstacle.empty())
        reading = ReadVolumeFile(path, KeptVoxels::All, isStopped);
    else
        reading.remark = obstacle;

    const bool hasFailed = !reading.image && !isStopped();
    if (hasFailed)
        Log(path + " is not read: " + reading.remark);
    return reading;
}

// The signal is sent after the lock was released, because its handlers may wait for other threads.
void NiftiCollection::AddFile(const std::shared_ptr<NiftiFile>& file)
{
    {
        MutexLock guard(lock);
        files.push_back(file);
    }
    FileAdded(file);
}

NiftiCollection::Files NiftiCollection::GetFiles() const
{
    MutexLock guard(lock);
    return files;
}

int NiftiCollection::GetFileCount() const
{
    MutexLock guard(lock);
    return int(files.size());
}

void NiftiDirectory::AddCollection(const std::shared_ptr<NiftiCollection>& collection)
{
    collections.Change([&](auto& all) { all.push_back(collection); });
    CollectionAdded(collection);
}

namespace {

struct FoundFile {
    String path;
    int bytes;
    std::shared_ptr<NiftiFile> volume;   // null until it is read, and for other files
};

// Lists all files below the folder, in the order in which they are found. The folder has no backslash at its end.
std::vector<FoundFile> ListFiles(const String& folder, const StopFlag& isStopped)
{
    std::vector<FoundFile> files;
    const auto addFile = [&](const String& path) { files.push_back({path, GetFileSize(path), nullptr}); };
    constexpr bool withSubfolders = true;
    ForEachFile(folder + "\\", withSubfolders, addFile, isStopped);
    return files;
}

// Reads the files on several threads. Begins with the largest: otherwise all threads may end up waiting for the one
// that reads it. The order of `files` stays the same.
void OpenFiles(std::vector<FoundFile>& files, const String& folder, const StopFlag& isStopped)
{
    std::vector<FoundFile*> largestFirst;
    for (FoundFile& file : files)
        largestFirst.push_back(&file);
    std::ranges::stable_sort(largestFirst, std::greater(), &FoundFile::bytes);
    RunParallel(largestFirst.size(), [&](size_t i) {
        FoundFile& file = *largestFirst[i];
        const String pathInFolder = file.path.Substring(folder.size());
        if (!isStopped())
            file.volume = NiftiFile::Open(file.path, pathInFolder, isStopped);
    });
}

}

// Returns when all files are read, or `isStopped` has become true: the collection is then incomplete.
std::shared_ptr<NiftiCollection> ReadNiftiFolder(const String& folder, const StopFlag& isStopped)
{
    const String folderWithoutBackslash = folder.substr(0, folder.find_last_not_of('\\') + 1);
    std::vector<FoundFile> files = ListFiles(folderWithoutBackslash, isStopped);
    OpenFiles(files, folderWithoutBackslash, isStopped);
    const auto collection = std::make_shared<NiftiCollection>(folder);
    for (const FoundFile& file : files)
        if (file.volume)
            collection->AddFile(file.volume);
    return collection;
}

}
