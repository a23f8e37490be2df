#pragma once

#include "foundation/Instance.h"
#include "foundation/String.h"

#include <atomic>
#include <functional>
#include <memory>

namespace osmara {

// The client of the organisation's text server. The server is a folder, shared or not, that the first line of
// "servers.cfg" beside the program names; without that file there is none, and every call returns at once.
class ServerInterface {
public:
    ServerInterface();
    virtual ~ServerInterface();

    int ServerCount() const;
    // With wait, these return when they are done, and say whether it went well; else at once, with false.
    bool Connect(bool wait);
    bool KeepAlive(bool wait);
    bool IsConnected() const { return *connected; }   // as of the latest of these calls

    // The text that belongs to an element, handed to the function together with its id, on any thread. It is empty
    // when there is no server, or no such file inside the server's folder.
    bool GetText(bool wait, int id, std::function<void(int id, String text)> deliver);

    // The server keeps saved files by their names alone. Each is copied whole or not at all, which may take long.
    bool GetFile(bool wait, const String& path);   // to that path
    bool SaveFiles(bool wait, const String& path);

    bool IsUpdateRunning() const { return false; }   // no update server is known
    void PerformUpdate() {}

private:
    String folder;   // ends with a backslash; empty without a server
    const std::shared_ptr<std::atomic<bool>> connected = std::make_shared<std::atomic<bool>>(false);
};

inline Instance<ServerInterface> ServerInterfaceInstance;

}
