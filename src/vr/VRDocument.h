#pragma once

#include "foundation/Relaxed.h"
#include "foundation/String.h"
#include "platform/headset/TrackedDevices.h"

#include <memory>
#include <vector>

namespace osmara {

class BodyArea;
class Controller3D;
class Form3D;
class ReportGround;
class TextWindow3D;
class Tooltip3D;
class VolumeFrame3D;
struct OverlapInfo;

// All that the wearer sees, and what belongs to no single widget of it.
class VRDocument : public std::enable_shared_from_this<VRDocument> {
public:
    static std::shared_ptr<VRDocument> Instance();

    void BuildScene();   // once, on the main thread, when the program's document is there
    std::shared_ptr<Form3D> ControlsPanel, BodyAreaPanel, ClipPanel;
    std::shared_ptr<TextWindow3D> ReportWindow;
    std::shared_ptr<Tooltip3D> Tooltip;
    std::shared_ptr<VolumeFrame3D> VolumeFrame;

    // Input thread
    void EnsureController(int device);
    void NavigateToElement(int elementId);   // to its information; the same one twice navigates once
    std::array<std::shared_ptr<Controller3D>, MaxTrackedDevices> Controllers;

private:
    void AreaCreatedCallback();
    void CheckIntersections(const BodyArea& area, ReportGround ground);   // OpenGL worker
    // Main thread. The text stands in place of a report that can't be made.
    void OnIntersections(const std::vector<OverlapInfo>& findings, String text, const ReportGround& ground);

    Relaxed<int> lastElementId{0};
    Relaxed<int> awaitedPage{0};   // the text of another one comes too late
};

}
