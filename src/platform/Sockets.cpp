#include "platform/Sockets.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

namespace osmara {

SocketHandle::SocketHandle(int socket) : handle(fcntl(socket, F_DUPFD_CLOEXEC, 0)) {}

SocketHandle::~SocketHandle()
{
    if (handle >= 0)
        close(handle);
}

void SocketHandle::ShutDown()
{
    shutdown(handle, SHUT_RDWR);
}

void SocketHandle::AcknowledgeAtOnce()
{
    const int on = 1;
    setsockopt(handle, IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
}

void SocketHandle::SendAtOnce()
{
    const int on = 1;
    setsockopt(handle, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

}
