#pragma once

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
// changed, the report may not be true of the patient on the screen any more. A further scan changes nothing, unless the
// template is not aligned with what is in sight by then and the report doesn't warn of that. Any thread.
class ReportGround {
public:
    explicit ReportGround(const std::shared_ptr<BodyArea>& area, std::shared_ptr<Element> tool = nullptr);

    void ReadMeshes();     // when the search begins: it sees an imprint that was made while it waited
    bool IsOpen() const;   // the body area; without it, nobody waits for the report
    bool Holds() const;

private:
    struct Scan {
        std::shared_ptr<const ScanMark> mark;
        glm::dmat4 templateFromScan;
    };

    std::shared_ptr<BodyArea> area;
    std::shared_ptr<const TemplateGeometry> opening;
    std::vector<Scan> scans;
    bool warns;
    int imprints = 0;

    std::shared_ptr<Element> tool;
    std::weak_ptr<ComplexObject> toolMesh;
    std::weak_ptr<BasicVolumeTexture> toolVolume;
    glm::dmat4 templateFromTool{1};
};

}
