#pragma once

#include <memory>

namespace osmara {

// Notices the Print Screen key whichever window has the focus, and takes it from none.
class PrintScreenKey {
public:
    // Nothing where the system can't tell: then only the program's own window hears the key.
    static std::unique_ptr<PrintScreenKey> Watch();
    ~PrintScreenKey();

    bool WasPressed();   // since the last call; not with Alt

private:
    struct Connection;
    explicit PrintScreenKey(std::unique_ptr<Connection> connection);

    std::unique_ptr<Connection> connection;
};

}
