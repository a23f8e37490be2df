#include "dicom/storage/StoreSCP.h"

#include "dicom/storage/StorageServer.h"

namespace osmara {

StoreSCP::StoreSCP() : server(std::make_shared<StorageServer>()) {}

StoreSCP::~StoreSCP()
{
    Stop();
}

void StoreSCP::SetOutputFolder(const String& folder)
{
    server->SetOutputFolder(folder);
}

void StoreSCP::StartServer()
{
    MutexLock guard(threadLock);
    if (thread.joinable())
        return;
    server->Prepare(weak_from_this());
    thread = std::thread([server = server] { server->Run(); });
}

void StoreSCP::Stop()
{
    std::thread stopping;
    {
        MutexLock guard(threadLock);
        stopping.swap(thread);
    }
    if (!stopping.joinable())
        return;

    server->RequestStop();
    // The server's thread waits for the association threads to end, so an association thread must not wait for it.
    if (server->IsOnAssociationThread())
        stopping.detach();
    else
        stopping.join();
}

StoreSCP::State StoreSCP::GetState() const
{
    return server->GetState();
}

StoreScpSettingsEntry StoreSCP::GetSettings() const
{
    return server->GetSettings();
}

}
