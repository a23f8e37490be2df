#pragma once

#include <chrono>
#include <string>

namespace osmara {

// Writing to a program that has gone then fails, instead of ending this one.
void IgnoreBrokenPipes();

// Called when the user or the system asks the process to end (SIGTERM, Ctrl+C), at any moment and on any thread: it may
// do no more than set a flag. Returns the former handler; null stands for the system's way, which ends the process.
using TerminationHandler = void (*)();
TerminationHandler OnTermination(TerminationHandler handler);

// As many files and connections as the system grants, where a program begins with fewer.
void RaiseDescriptorLimit();

bool IsDebuggerPresent();

std::string UserName();   // empty for a user whom the system has no record of

// True when no other process of this user on this display has become the one of that name. It stays so until the
// process ends, however it ends.
bool BecomeOnlyInstance(const std::string& name);

// Hands a web address to the desktop's browser. The caller decides which addresses are fit for it.
bool OpenAddress(const std::string& address);

// Deletes a folder with everything in it, by a process that goes on when this one has ended. Waits for it no longer
// than told; false when it could not begin.
bool DeleteInBackground(const std::string& folder, std::chrono::milliseconds patience);

// Whatever hangs, the system ends the process after this time. The first call counts. A termination handler may call
// it.
void EndWithin(unsigned seconds);

// Ends the process at once, without destroying static objects that a hanging thread may still use.
[[noreturn]] void LeaveAtOnce(int code);

}
