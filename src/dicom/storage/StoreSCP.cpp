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

// Waits until the service's thread has ended, which itself waits for the threads of all associations. So when one of
// those calls this function, waiting would never end. The service then ends soon after this has returned.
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
    const bool wouldWaitForItself = server->IsOnAssociationThread();
    if (wouldWaitForItself)
        serviceThread.detach();   // it shares the server object, so it may outlive this one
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
