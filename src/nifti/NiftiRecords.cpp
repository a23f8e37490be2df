#include "nifti/NiftiRecords.h"

#include "foundation/FileList.h"
#include "foundation/Log.h"
#include "foundation/Parallel.h"
#include "foundation/Paths.h"
#include "platform/Memory.h"

#include <algorithm>

namespace osmara {

std::shared_ptr<NiftiFile> NiftiFile::Open(const String& path, const String& name, const StopFlag& isStopped)
{
    VolumeReading preview = ReadVolumeFile(path, KeptVoxels::MiddleSlice, isStopped);
    const bool isRefused = !preview.image;
    if (!preview.remark.empty())   // a reason, or a warning
        Log(path + (isRefused ? " is not read: " : " is read, but ") + preview.remark);
    return std::shared_ptr<NiftiFile>(isRefused ? nullptr : new NiftiFile(path, name, std::move(preview)));
}

String NiftiFile::GetShownName() const
{
    return PathForDisplay(name).Trim('/');
}

VolumeReading NiftiFile::Read(const StopFlag& isStopped) const
{
    constexpr double bytesPerVoxel = 4 * sizeof(float);   // volume, texture, and as much again to work with them
    const double voxelCount = double(preview.image->GetLargestPossibleRegion().GetNumberOfPixels());
    VolumeReading reading;
    // These reasons don't contain the path, because the message lists files with the same reason together: a removed
    // USB stick may have contained the masks of a hundred organs.
    if (!FileExists(path))
        reading.remark = "no longer there";
    else if (!HasMemoryFor(bytesPerVoxel * voxelCount))
        reading.remark = "the memory has no room";
    else
        reading = ReadVolumeFile(path, KeptVoxels::All, isStopped);
    if (!reading.image && !isStopped())
        Log(path + " is not read: " + reading.remark);
    return reading;
}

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

std::shared_ptr<NiftiCollection> ReadNiftiFolder(const String& folder, const StopFlag& isStopped)
{
    struct FoundFile {
        String path;
        int bytes;
        std::shared_ptr<NiftiFile> volume;   // null until it is read, and for other files
    };
    std::vector<FoundFile> foundFiles;
    const auto addFile = [&](const String& path) { foundFiles.push_back({path, GetFileSize(path), nullptr}); };
    const String folderWithoutBackslash = folder.substr(0, folder.find_last_not_of('\\') + 1);
    constexpr bool withSubfolders = true;
    ForEachFile(folderWithoutBackslash + "\\", withSubfolders, addFile, isStopped);

    // Otherwise all threads may end up waiting for the one that reads the largest file.
    std::vector<FoundFile*> largestFirst;
    for (FoundFile& file : foundFiles)
        largestFirst.push_back(&file);
    std::ranges::stable_sort(largestFirst, std::greater(), &FoundFile::bytes);
    RunParallel(largestFirst.size(), [&](size_t i) {
        FoundFile& file = *largestFirst[i];
        const String pathInFolder = file.path.Substring(folderWithoutBackslash.size());
        if (!isStopped())
            file.volume = NiftiFile::Open(file.path, pathInFolder, isStopped);
    });

    const auto collection = std::make_shared<NiftiCollection>(folder);
    for (const FoundFile& file : foundFiles)
        if (file.volume)
            collection->AddFile(file.volume);
    return collection;
}

}
