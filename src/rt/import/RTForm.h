#pragma once

#include "foundation/Instance.h"

namespace osmara {

class BasicVolumeTexture;
class ImportDicomSeries;
class SeriesImport;

// Makes scene volumes of a plan's doses. It has no window.
class RTForm {
public:
    // On the OpenGL worker. Nothing when the plan's scan has gone; the import hears of doses that cannot be loaded.
    void ImportDose(const std::weak_ptr<BasicVolumeTexture>& reference,
                    const std::shared_ptr<ImportDicomSeries>& series, SeriesImport& import) const;

    static bool HasPlanDose(const ImportDicomSeries& series);   // and not only those of single beams
};

inline Instance<RTForm> RTFormInstance;

}
