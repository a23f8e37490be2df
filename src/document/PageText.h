#pragma once

#include "foundation/Mutex.h"
#include "foundation/String.h"

#include <functional>
#include <future>

namespace osmara {

// Which entry of the information hierarchy is the current one, and the way of its text from the servers to the page.
class PageText {
public:
    explicit PageText(std::function<void(String)> deliver);   // called on a thread of its own
    ~PageText();
    bool Stop(int milliseconds);         // false when a delivery takes longer than that

    bool SetCurrent(int uid);            // false when it is the current one already
    void Receive(int uid, String text);  // any thread; the text of another entry than the current one comes too late

    // Servers keep texts in a simple mark-up: three tabs stand for one, <br> for a new line.
    static String ToPlainText(const String& text);

private:
    void Run();

    Mutex lock;   // guards all below
    int currentUid = 0;
    String waiting;
    bool ending = false;

    const std::function<void(String)> deliver;
    Semaphore signal;
    std::future<void> thread;
};

}
