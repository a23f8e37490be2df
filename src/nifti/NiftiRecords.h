#pragma once

#include "foundation/Guarded.h"
#include "foundation/Paths.h"
#include "nifti/reading/VolumeFile.h"
#include "platform/Files.h"

#include <boost/signals2/signal.hpp>

#include <memory>

namespace osmara {

// One file that was read to its end, and of which only the middle slice is kept: a folder may hold more than the
// memory. It may be saved again at any time, and is then listed anew. Any thread.
class NiftiFile {
public:
    // Null when it is no volume, or is refused; the log then tells why.
    static std::shared_ptr<NiftiFile> Open(const String& path, const String& name,
                                           const StopFlag& isStopped = NeverStop);

    // Below the scanned folder, from a backslash on; else the full path.
    const String& GetName() const { return name; }
    const String& GetPath() const { return path; }

    struct Listing {
        FloatImage::Pointer middleSlice;   // its regions tell the size of the whole
        float lowest = 0, highest = 0;     // of all voxels
        uint32_t checksum = 0;
        FileStamp stamp = {};
        String problem = {};   // why it can't be read any more
    };
    Listing GetListing() const { return listing.Get(); }

    bool HasChanged() const;   // since it was listed: seen without reading it
    void ListAnew(const StopFlag& isStopped = NeverStop);
    boost::signals2::signal<void()> ListedAnew;

    // All voxels, from the disk. Without an image the remark tells why, to the user too: the file may have gone, or the
    // memory may have no room.
    VolumeReading Read(const StopFlag& isStopped = NeverStop);

private:
    NiftiFile(String path, String name) : path(std::move(path)), name(std::move(name)) {}

    const String path, name;
    Guarded<Listing> listing;
};

// The readable files of one folder, in the order of the walk. Any thread.
class NiftiCollection {
public:
    using Files = std::vector<std::shared_ptr<NiftiFile>>;

    explicit NiftiCollection(String folder) : name(std::move(folder)) {}

    const String& GetName() const { return name; }
    void AddFile(const std::shared_ptr<NiftiFile>& file);
    Files GetFiles() const;
    int GetFileCount() const;
    boost::signals2::signal<void(std::shared_ptr<NiftiFile>)> FileAdded;

private:
    const String name;
    mutable Mutex lock;   // guards files
    Files files;
};

// What one panel has loaded. Any thread.
class NiftiDirectory {
public:
    void AddCollection(const std::shared_ptr<NiftiCollection>& collection);
    boost::signals2::signal<void(std::shared_ptr<NiftiCollection>)> CollectionAdded;

private:
    Guarded<std::vector<std::shared_ptr<NiftiCollection>>> collections;
};

// All files below a folder, read side by side.
std::shared_ptr<NiftiCollection> ScanNiftiFolder(const String& folder, const StopFlag& isStopped = NeverStop);
}
