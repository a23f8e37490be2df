#pragma once

#include "foundation/String.h"

#include <glm/mat4x4.hpp>

#include <memory>
#include <vector>

namespace osmara {

class BasicVolumeTexture;
class BodyArea;
class ComplexObject;
class Element;
struct ScanMark;
struct TemplateGeometry;

// What a report stands on: the open body area, where each scan lies on the template, and the tool. Once any of it has
// changed, the report may not be true of the patient on the screen any more. A further scan changes nothing: what the
// report has to warn of may come and go while it stands. Any thread.
class ReportGround {
public:
    using Volumes = std::vector<std::shared_ptr<BasicVolumeTexture>>;

    // A report is asked for on the scans on which the tool was laid, or else on those in sight. A structure tells its
    // scan itself.
    explicit ReportGround(const std::shared_ptr<BodyArea>& area, std::shared_ptr<Element> tool = nullptr,
                          Volumes toolScans = {});

    void ReadMeshes();     // when the search begins: it sees an imprint that was made while it waited
    bool IsOpen() const;   // the body area; without it, nobody waits for the report
    bool Holds() const;
    // Empty while the template is aligned with the scans on which the report was asked for and with those in sight.
    String GetWarning() const;

private:
    struct Scan {
        std::shared_ptr<const ScanMark> mark;
        glm::dmat4 templateFromScan;
    };

    std::shared_ptr<BodyArea> area;
    std::shared_ptr<const TemplateGeometry> opening;
    std::vector<Scan> scans;
    // On which it was asked for, unless the template was aligned with all of them: they are looked at in every frame.
    std::vector<std::shared_ptr<const ScanMark>> doubtful;
    int imprints = 0;

    std::shared_ptr<Element> tool;
    std::weak_ptr<ComplexObject> toolMesh;
    std::weak_ptr<BasicVolumeTexture> toolVolume;
    glm::dmat4 templateFromTool{1};
};

}
