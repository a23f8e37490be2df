#include "nifti/NiftiRecords.h"

#include "foundation/FileList.h"
#include "foundation/Log.h"
#include "foundation/Parallel.h"
#include "foundation/Paths.h"

#include <algorithm>

namespace osmara {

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

std::shared_ptr<NiftiFile> LoadNiftiFile(const String& path, const String& name, const StopFlag& isStopped)
{
    VolumeReading reading = ReadVolumeFile(path, isStopped);
    if (!reading.remark.empty())
        Log(path + (reading.image ? " is read, but " : " is not read: ") + reading.remark);
    return reading.image ? std::make_shared<NiftiFile>(name, std::move(reading)) : nullptr;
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
            entry.file = LoadNiftiFile(entry.path, entry.path.Substring(base.size()), isStopped);
    });

    for (const Found& entry : found)
        if (entry.file)
            collection->AddFile(entry.file);
    return collection;
}
}
