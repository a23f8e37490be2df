#include "nifti/NiftiRecords.h"

#include "foundation/FileList.h"
#include "foundation/Log.h"
#include "foundation/Parallel.h"
#include "foundation/Paths.h"
#include "platform/Memory.h"

#include <algorithm>
#include <thread>

namespace osmara {

// Another program may be saving the file while it is read: what comes out is then a part of each.
constexpr int mostTries = 2;
constexpr const char* beingSaved = "another program is saving it just now";

std::shared_ptr<NiftiFile> NiftiFile::Open(const String& path, const String& name, const StopFlag& isStopped)
{
    const std::shared_ptr<NiftiFile> file(new NiftiFile(path, name));
    file->ListAnew(isStopped);
    return file->GetListing().middleSlice ? file : nullptr;
}

bool NiftiFile::HasChanged() const
{
    return GetFileStamp(NativePath(path)) != listing.Get().stamp;
}

static void Pause(const StopFlag& isStopped)
{
    for (int i = 0; i < 30 && !isStopped(); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

void NiftiFile::ListAnew(const StopFlag& isStopped)
{
    const bool wasVolume(GetListing().middleSlice);
    FileStamp stamp;
    VolumeReading reading;
    bool isWhole = false;
    for (int i = 0; i < mostTries && !isWhole; ++i) {
        stamp = GetFileStamp(NativePath(path));
        const bool isThere = stamp != FileStamp();
        reading = {.remark = "no longer there"};
        if (isThere)
            reading = ReadVolumeFile(path, KeptVoxels::MiddleSlice, isStopped);
        if (isThere && !reading.image && wasVolume)
            Pause(isStopped);   // it may be cut off only because it is still growing
        if (isStopped())
            return;
        isWhole = stamp == GetFileStamp(NativePath(path));
    }
    if (!reading.remark.empty())
        Log(path + (reading.image ? " is read, but " : " is not read: ") + reading.remark);
    listing.Change([&](Listing& known) {
        if (reading.image)
            known = {reading.image, reading.lowest, reading.highest, reading.checksum};
        known.stamp = stamp;
        known.problem = !isWhole                 ? beingSaved
                        : reading.image          ? ""
                        : reading.remark.empty() ? "no volume any more"
                                                 : reading.remark;
    });
    ListedAnew();
}

static VolumeReading ReadAll(const String& path, const FloatImage& listed, const StopFlag& isStopped)
{
    // A volume and its texture, and as much again to work with them. The system ends a program that takes the rest.
    constexpr double bytesForAVoxel = 4 * sizeof(float), bytesForOthers = 512 << 20;
    const double voxels = double(listed.GetLargestPossibleRegion().GetNumberOfPixels());
    if (bytesForAVoxel * voxels + bytesForOthers > double(AvailableMemory()))
        return {.remark = "the memory has no room"};
    return ReadVolumeFile(path, KeptVoxels::All, isStopped);
}

// What is read counts once the listing, which is a reading of its own, agrees with it.
VolumeReading NiftiFile::Read(const StopFlag& isStopped)
{
    if (HasChanged())
        ListAnew(isStopped);
    for (int i = 0; i < mostTries; ++i) {
        const Listing listed = GetListing();
        if (!listed.problem.empty())
            return {.remark = listed.problem};
        VolumeReading reading = ReadAll(path, *listed.middleSlice, isStopped);
        if (!reading.image && !isStopped())
            Log(path + " is not read: " + reading.remark);
        if (reading.image ? reading.checksum == listed.checksum : !HasChanged())
            return reading;
        ListAnew(isStopped);   // some disks tell only the second in which a file was written
        if (reading.image && reading.checksum == GetListing().checksum)
            return reading;
    }
    return {.remark = beingSaved};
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

std::shared_ptr<NiftiCollection> ScanNiftiFolder(const String& folder, const StopFlag& isStopped)
{
    const String base = folder.substr(0, folder.find_last_not_of('\\') + 1);
    const auto collection = std::make_shared<NiftiCollection>(folder);

    struct Found {
        String path;
        int bytes;
        std::shared_ptr<NiftiFile> file;
    };
    std::vector<Found> found;
    struct Stopped {};   // the only way out of a walk
    try {
        ForEachFile(base + "\\", true, [&](const String& path) {
            if (isStopped())
                throw Stopped();
            found.push_back({path, GetFileSize(path), nullptr});
        });
    } catch (const Stopped&) {
        return collection;
    }

    std::vector<Found*> largestFirst;   // else all may end up waiting for it
    for (Found& entry : found)
        largestFirst.push_back(&entry);
    std::ranges::stable_sort(largestFirst, std::greater(), &Found::bytes);
    RunParallel(found.size(), [&](size_t i) {
        Found& entry = *largestFirst[i];
        if (!isStopped())
            entry.file = NiftiFile::Open(entry.path, entry.path.Substring(base.size()), isStopped);
    });

    for (const Found& entry : found)
        if (entry.file)
            collection->AddFile(entry.file);
    return collection;
}
}
