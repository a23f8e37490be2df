#pragma once

#include <cstdint>
#include <memory>

namespace osmara {

// Base of objects that own a thread. Nobody kills a thread, since its locks would stay held: it is asked to stop, and
// Run looks at StopRequested often enough.
//
// When the destructor here runs, the members that Run uses are gone already. A subclass made with terminateOnDestroy
// therefore begins its own destructor with RequestStop() and Wait(-1).
class CThread {
public:
    static constexpr uint32_t stillActive = 259;
    static constexpr uint32_t timedOut = 258;
    static constexpr uint32_t noThread = 0xFFFFFFFF;

    explicit CThread(bool terminateOnDestroy);
    virtual ~CThread();
    CThread(const CThread&) = delete;
    CThread& operator=(const CThread&) = delete;

    uint32_t Start(int64_t parameter);   // 0, or the system's error code when there is no new thread
    void RequestStop();
    // Lets go of the thread, so that the object may be started again. With terminate it is asked to stop first, and has
    // 2 seconds. Returns the exit code; after stillActive the thread goes on, and the object must live on with it.
    uint32_t Stop(bool terminate);
    uint32_t Wait(int milliseconds);   // 0 when the thread has ended, timedOut or noThread; -1 waits for ever
    uint32_t GetExitCode();            // what Run returned, or stillActive

protected:
    virtual uint32_t Run(int64_t parameter) = 0;
    static bool StopRequested();   // asked on the thread itself

private:
    // What object and thread share. Each start makes a new one: the thread before may still run.
    struct Shared;
    std::shared_ptr<Shared> thread;
    uint32_t exitCode = 0;
    const bool terminateOnDestroy;
};

}
