#pragma once

#include <string>

namespace osmara {

// When the program dies of a signal or of an exception that nobody caught, a text beside the logs tells what happened
// and where: Viewer\Logs\LOG.DATE TIME.dmp. The program then ends as it would have without it.
//
// Create one, right after the first log was started. It does nothing under a debugger and in sanitizer
// builds, which report better themselves.
class MiniDumper {
public:
    MiniDumper();
};

// The calling thread has a log of this file name from now on. Threads without one are reported under the main thread's.
void NameCrashReport(const std::string& logFileName);

// Every thread calls it when it begins: one whose stack is full can only report on a second stack of its own.
void ReportStackOverflows();

}
