#pragma once

#include "foundation/String.h"

#include <functional>
#include <memory>
#include <vector>

namespace osmara {

class ImportDicomSeries;

// Brings a series into the scene. Kinds that need more than a volume have importers of their own, which are asked
// first.
class PACSImport {
public:
    // Asks whether the series joins the images of the scene or takes their place. Nothing while another such question
    // is open. Any thread.
    static void PromptImportMode(std::weak_ptr<ImportDicomSeries> series);

    // What the answer leads to. Main thread.
    static void ImportVolume(const std::shared_ptr<ImportDicomSeries>& series);

    // A series that `takes` says yes to is handed to `import`, on the main thread. Filled at start, in order of
    // priority.
    struct SpecialImporter {
        std::function<bool(const ImportDicomSeries&)> takes;
        std::function<void(const std::shared_ptr<ImportDicomSeries>&)> import;
    };
    static inline std::vector<SpecialImporter> SpecialImporters;

private:
    static void OnImportChoice(const String& answer, const std::weak_ptr<ImportDicomSeries>& series);
    static void LoadSeriesVolume(const std::shared_ptr<ImportDicomSeries>& series);
};

}
