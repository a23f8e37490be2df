#pragma once

#include <functional>
#include <memory>

namespace osmara {

class DicomDirectory;
class ImportDicomStudy;

// Half a folder holds half a series, and nothing in it tells which half. So whoever takes a study waits until its
// folder has been read, or until a sender has paused.

// False when that was broken off, or when the waiting thread's work is stopped.
bool WaitUntilComplete(const ImportDicomStudy& study);

// For a list that gives way to a new one: a study of which more is to come is not cleared. Half of it would be missing.
void KeepArrivals(DicomDirectory& cleared, const std::shared_ptr<DicomDirectory>& next);

// Main thread, like the task. At once when nothing more can come. Of several that wait only the latest is run, and only
// if the scene has not been cleared by then.
void RunWhenComplete(const std::shared_ptr<ImportDicomStudy>& study, std::function<void()> task);

}
