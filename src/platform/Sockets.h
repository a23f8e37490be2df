#pragma once

namespace osmara {

// A second handle on a connected socket that somebody else works with: it reaches the connection from any thread, also
// when the other side has closed its own handle and the number was given to something else.
class SocketHandle {
public:
    explicit SocketHandle(int socket);
    ~SocketHandle();
    SocketHandle(const SocketHandle&) = delete;
    SocketHandle& operator=(const SocketHandle&) = delete;

    bool IsOpen() const { return handle >= 0; }   // false when the process has no descriptor left

    void ShutDown();            // whoever reads or writes there returns at once
    void SendAtOnce();          // without waiting for more to fill a packet
    void AcknowledgeAtOnce();   // what has come in; the system forgets it, so ask after every read

private:
    const int handle;
};

}
