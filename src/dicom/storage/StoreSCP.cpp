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

// Starts the thread that accepts connections. Does nothing while it runs. The thread shares the server object, because
// it may outlive the service: see Stop.
void StoreSCP::StartServer()
{
    MutexLock guard(threadLock);
    if (thread.joinable())
        return;
    server->Prepare(weak_from_this());
    thread = std::thread([server = server] { server->Run(); });
}

// Returns when the service's thread has ended. That thread first waits until all association threads have ended. So if
// one of those calls this function, it must not wait itself: the service then ends later, and only needs the shared
// server object.
void StoreSCP::Stop()
{
    std::thread serviceThread;
    {
        MutexLock guard(threadLock);
        serviceThread.swap(thread);   // so that a second call does nothing
    }
    if (!serviceThread.joinable())
        return;

    server->RequestStop();
    if (server->IsOnAssociationThread())
        serviceThread.detach();
    else
        serviceThread.join();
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
