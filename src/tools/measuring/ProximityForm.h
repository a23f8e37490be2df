#pragma once

#include "findings/ReportGround.h"
#include "foundation/Instance.h"
#include "gui/forms/Form.h"
#include "template/ToolMarker.h"

#include <glm/vec4.hpp>

#include <map>
#include <optional>

namespace osmara {

class BodyArea;
class CheckBox;
class Label;
class ScrollingControl;
class VerticalControlGroup;
class WarningLine;

// How far each shown structure lies from a point, the nearest first.
class ProximityForm : public Form {
public:
    ProximityForm(String name, int top, int left, int width, int height);
    void Connect() override;
    void Update() override;
    void OnUpdate() override;
    void Hide() override;   // with the name at the point

    // Any thread. The search runs at once, the next frame shows it, and the newest wish wins.
    void OnViewClicked(MouseEventArgs& event, const glm::dvec4& pointInView);
    void SetLocation(const glm::dvec4& pointInView);
    void OnReset();

    const std::shared_ptr<VerticalControlGroup> list;   // of ProximityLink

private:
    struct Result {
        std::optional<ReportGround> ground;   // of the distances
        std::multimap<double, int> distances;
        std::optional<glm::dvec3> markerInScene;
    };
    void TellPlace();
    void Forget();
    void Present(BodyArea& area, const Result& result);
    void ShowTarget(const BodyArea& area, const glm::dvec3& pointInScene);
    void FillList(const std::multimap<double, int>& distances);
    bool Warn();   // true when the warning has changed

    const std::shared_ptr<CheckBox> track;
    const std::shared_ptr<Label> location;
    const std::shared_ptr<ScrollingControl> scroller;
    const std::shared_ptr<WarningLine> warning;
    std::optional<ReportGround> ground;   // main thread, like the next; of what is shown, and none without that
    bool listsOrgans = false;             // a plan's structures lie on their scan, wherever the template does

    ToolMarker target{"Proximity Tool Target"};

    Mutex proximityLock;   // guards the next three, and the text of `location`
    std::optional<glm::dvec3> placeInScene;
    unsigned latestWish = 0;
    std::optional<Result> pending;
};

inline Instance<ProximityForm> ProximityFormInstance;

}
