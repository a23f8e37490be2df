#pragma once

#include "foundation/Mutex.h"
#include "platform/Sockets.h"

#include <memory>

namespace osmara {

// The connection whose association request is still awaited. The transport layer puts it in, the accepting thread takes
// it out, and whoever stops the service cuts it off.
class ArrivingPeer {
public:
    void Arrive(int socket)
    {
        const auto handle = std::make_shared<SocketHandle>(socket);
        // The toolkit would leave the system to collect small answers, and every instance then waits 40 ms for nothing.
        handle->SendAtOnce();
        MutexLock guard(lock);
        peer = handle;
        if (isRefused)
            peer->ShutDown();
    }

    std::shared_ptr<SocketHandle> Take()
    {
        MutexLock guard(lock);
        return std::move(peer);
    }

    void Refuse()   // this one, and all that still come
    {
        MutexLock guard(lock);
        isRefused = true;
        if (peer)
            peer->ShutDown();
    }

private:
    Mutex lock;   // guards all below
    std::shared_ptr<SocketHandle> peer;
    bool isRefused = false;
};

}
