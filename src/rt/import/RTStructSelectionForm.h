#pragma once

#include "dicom/StructureSet.h"
#include "foundation/Instance.h"
#include "gui/forms/Form.h"

namespace osmara {

class BasicVolumeTexture;
class StructureSetting;
class VerticalControlGroup;

// Lists the structures of a plan, and loads those that the user ticks. Its functions belong to the main thread.
class RTStructSelectionForm : public Form {
public:
    RTStructSelectionForm(String name, int top, int left, int width, int height);
    void Connect() override;

    // Shows the form. The structures will lie in that volume.
    void SetStructureSet(std::weak_ptr<BasicVolumeTexture> volume, std::shared_ptr<ImportDicomSeries> series);
    void ClearStructures();

    void OnButtonAccept();
    void OnButtonCancel();
    void OnUpdate() override;

private:
    // All that one press of "Import" asks for: by the time it is loaded, the form may offer another plan.
    struct Selection {
        RTStructureMap structures;
        std::shared_ptr<ImportDicomSeries> series;
        std::weak_ptr<BasicVolumeTexture> target;
    };
    static void LoadSelectedStructures(Selection selection);

    const std::shared_ptr<VerticalControlGroup> list;
    std::map<int32_t, std::shared_ptr<StructureSetting>> rows;   // by ROI number
    std::shared_ptr<ImportDicomSeries> series;
    std::weak_ptr<BasicVolumeTexture> target;
};

inline Instance<RTStructSelectionForm> RTStructSelectionFormInstance;

}
