#pragma once

#include "foundation/Guarded.h"
#include "foundation/Instance.h"
#include "registration/DeformationForm.h"

#include <glm/vec4.hpp>

namespace osmara {

struct FeatureTable;

// Pushes the template ahead of the dragged mouse.
class SmudgeForm : public DeformationForm {
public:
    SmudgeForm(String name, int top, int left, int width, int height);

    void ListenToScene();
    void OnSmudgeDrag(MouseEventArgs& event, const glm::dvec4& positionInView);
    void OnUpdate() override;

private:
    Push FollowMouse(const glm::dvec3& positionInTemplate, const MouseEventArgs& event);
    void ShowMovement(const Push& movement);
    bool ChangeGrid(DeformationGrid& grid) override;
    bool AccumulatesChanges() const override { return true; }   // each imprint contains all strokes
    void CancelGridChange() override { pendingPushes.Set({}); }
    void ClearMousePositions() override;

    struct MouseState {
        glm::dvec3 position{0};     // in template coordinates
        MouseEventArgs lastEvent;   // the one that has set `position`
        bool isMouse = false;       // otherwise it was a controller of the headset
    };
    Guarded<MouseState> mouse;
    Guarded<std::vector<Push>> pendingPushes;   // for the next ChangeGrid
};

inline Instance<SmudgeForm> SmudgeFormInstance;

void AddSmudgeTool(FeatureTable& table);

}
