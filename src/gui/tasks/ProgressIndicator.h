#pragma once

#include <atomic>

namespace osmara {

// How far a long job has come. The job counts from any of its threads, and a bar shows it.
class ProgressIndicator {
public:
    ProgressIndicator() = default;
    ProgressIndicator(const ProgressIndicator&) = delete;
    ProgressIndicator& operator=(const ProgressIndicator&) = delete;
    virtual ~ProgressIndicator() = default;

    void SetTotal(int steps) { total = steps; }   // 0: nobody knows
    int GetTotal() const { return total; }
    void ResetCount() { count = 0; }
    void Increment() { ++count; }
    int GetCount() const { return count; }

private:
    std::atomic<int> count = 0, total = 0;
};

}
