#pragma once

#include "dicom/StoreSCP.h"
#include "dicom/storage/ArrivingPeer.h"

#include <atomic>

class DcmTransportLayer;
struct T_ASC_Association;

namespace osmara {

// The working part of the storage service: what its threads share. One thread accepts associations, each of which then
// has a thread of its own.
class StorageServer {
public:
    StorageServer();

    void SetOutputFolder(const String& folder);
    String OutputFolder() const;
    StoreSCP::State GetState() const { return state; }
    StoreScpSettingsEntry GetSettings() const;

    void Prepare(std::weak_ptr<StoreSCP> newService);   // empties the output folder
    void Run();                                         // serves until RequestStop, then tidies up
    void RequestStop();
    bool IsStopping() const { return isStopping; }

    bool IsOnAssociationThread() const;

    // Tells the service's listeners of a received file.
    void Announce(const String& path);

private:
    bool Serve(const StoreScpSettingsEntry& entry);   // false when the next entry should be tried
    void DeleteOutputFolder();

    std::atomic<bool> isStopping{false};
    std::atomic<StoreSCP::State> state{StoreSCP::State::Trying};
    ArrivingPeer arriving;
    std::weak_ptr<StoreSCP> service;
    std::atomic<bool> isFolderGiven{false};
    bool isFolderOurs = false;   // emptied by Prepare, so Run deletes it

    mutable Mutex lock;   // guards all below
    String outputFolder = ".";
    StoreScpSettingsEntry settings;
};

}
