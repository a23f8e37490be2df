#pragma once

#include "foundation/Guarded.h"
#include "nifti/reading/VolumeFile.h"

#include <boost/signals2/signal.hpp>

#include <memory>

namespace osmara {

// One file that was read. It never changes, so any thread may use it.
class NiftiFile {
public:
    NiftiFile(String name, VolumeReading reading) : name(std::move(name)), reading(std::move(reading)) {}

    const String& GetName() const
    {
        return name;
    }   // below the scanned folder, from a backslash on; else the full path
    FloatImage::Pointer GetImage() const { return reading.image; }   // only to be read
    float Lowest() const { return reading.lowest; }
    float Highest() const { return reading.highest; }

private:
    const String name;
    const VolumeReading reading;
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

// A NIfTI, Analyze or MetaImage file. Null when it is none, or is refused; the log then tells why.
std::shared_ptr<NiftiFile> LoadNiftiFile(const String& path, const String& name, const StopFlag& isStopped = NeverStop);

// All files below a folder, read side by side.
std::shared_ptr<NiftiCollection> ScanNiftiFolder(const String& folder, const StopFlag& isStopped = NeverStop);
}
