#pragma once

#include "foundation/Relaxed.h"

namespace osmara {

// A session is one patient in one body area. The scene changes this number as soon as one of the two is closed.
inline Relaxed<int> PatientSessionNumber{0};

// Remembers the current session. Work that was begun for it, such as reading a file or asking the user a question, must
// not affect the next session. May be used on any thread.
class PatientSession {
public:
    bool HasEnded() const { return number != PatientSessionNumber; }

private:
    int number = PatientSessionNumber;
};

}
