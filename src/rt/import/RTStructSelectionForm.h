#pragma once

#include "dicom/StructureSet.h"
#include "foundation/Instance.h"
#include "gui/forms/Form.h"

#include <chrono>
#include <deque>

namespace osmara {

class BasicVolumeTexture;
class StructureSetting;
class VerticalControlGroup;

// Lists the structures of a plan, and loads those that the user ticks. Its functions belong to the main thread.
class RTStructSelectionForm : public Form {
public:
    RTStructSelectionForm(String name, int top, int left, int width, int height);
    void Connect() override;

    // Shows the form, once the sets before it are answered. The structures will lie in that volume.
    void SetStructureSet(const std::weak_ptr<BasicVolumeTexture>& volume,
                         const std::shared_ptr<ImportDicomSeries>& series);

    void OnButtonAccept();
    void OnButtonCancel();
    void OnUpdate() override;

private:
    struct Offer {
        std::shared_ptr<ImportDicomSeries> series;
        std::weak_ptr<BasicVolumeTexture> target;
        bool IsOpen() const;   // its scan is still in the scene
    };
    // All that one press of "Import" asks for: by the time it is loaded, the form may offer another plan.
    struct Selection {
        RTStructureMap structures;
        Offer offer;
    };
    static void LoadSelectedStructures(Selection selection);
    void ShowNextOffer();
    void AnswerOnce(std::chrono::steady_clock::time_point clicked, void (RTStructSelectionForm::*answer)());

    const std::shared_ptr<VerticalControlGroup> list;
    std::map<int32_t, std::shared_ptr<StructureSetting>> rows;   // by ROI number
    std::deque<Offer> offers;                                    // the first is shown
    std::chrono::steady_clock::time_point lastClick;
};

inline Instance<RTStructSelectionForm> RTStructSelectionFormInstance;

}
