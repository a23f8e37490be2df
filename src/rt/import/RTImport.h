#pragma once

#include "foundation/Guarded.h"
#include "foundation/String.h"

#include <memory>

namespace osmara {

class ImportDicomStudy;

// Brings a radiotherapy study into the scene: its scans, then the choice of its structures, and its doses.
namespace RTImport {

// Asks what to load; nothing while another question about an import is open. To replace empties the scene first. Any
// thread.
void PromptImport(const std::weak_ptr<ImportDicomStudy>& study, bool replace);

// What the answer, a button's text, leads to. Main thread.
void PromptCallback(const String& answer, const std::shared_ptr<ImportDicomStudy>& study, bool replace);

inline Guarded<std::weak_ptr<ImportDicomStudy>> LastPlanStudy;

}

}
