#pragma once

#include <memory>

namespace osmara {

// Keeps the windows of another process in front of this program's, also when ours is clicked or is to stay on top. It
// takes an X server and a window manager: without them it does nothing.
class WindowsInFront {
public:
    WindowsInFront();
    ~WindowsInFront();

    int Handle() const;   // readable when there is something to Keep; below 0 when there never will be
    void Keep(int process);

private:
    struct Connection;
    const std::unique_ptr<Connection> connection;
};

}
