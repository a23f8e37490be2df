#pragma once

#include "foundation/String.h"

#include <stdexcept>

namespace osmara {

// Hears how far the work on a diffusion series has come. This one tells nobody.
class DiffusionProgress {
public:
    enum class Work { ReadingCache, Reconstruction, Mask, Colours };

    virtual ~DiffusionProgress() = default;
    virtual void Start(Work, int /*steps*/) {}
    virtual void SetMessage(const String&) {}
    virtual void Step() {}   // also from several threads at once; may throw to end the work
};

// Why a series gives no tensors, in words for the user.
struct DiffusionFailure : std::runtime_error {
    using runtime_error::runtime_error;
};

}
