#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <stdexcept>

namespace osmara {

// Runs a measurement in a new process, so that runs of different sizes can be compared. Within one process, a small run
// would reuse the memory that an earlier one has freed, while a large one would need new memory.
inline double InNewProcess(const std::function<double()>& measure)
{
    int ends[2];
    double figure = 0;
    if (pipe(ends) != 0)
        throw std::runtime_error("no pipe");
    if (fork() == 0) {
        figure = measure();
        _exit(write(ends[1], &figure, sizeof figure) != sizeof figure);
    }
    close(ends[1]);
    const bool isTold = read(ends[0], &figure, sizeof figure) == sizeof figure;
    close(ends[0]);
    wait(nullptr);
    return isTold ? figure : throw std::runtime_error("a measurement failed");
}

// Runs the measurement several times, each time in a new process, and returns the shortest time.
inline double ShortestInNewProcesses(const std::function<double()>& measure, int runs = 3)
{
    double shortest = InNewProcess(measure);
    for (int run = 1; run < runs; ++run)
        shortest = std::min(shortest, InNewProcess(measure));
    return shortest;
}

}
