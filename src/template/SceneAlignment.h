#pragma once

#include "foundation/Mutex.h"
#include "template/Alignment.h"

#include <functional>
#include <memory>
#include <optional>
#include <vector>

namespace osmara {

class AlignmentFiles;
class BasicVolumeTexture;
class BodyArea;
class DataSynk;
class VolumeTexture;
struct ScanMark;
struct TemplateGeometry;

// The alignment that is in force: how the open body area's template, the scans and the views lie on one another. It
// belongs to one scan in one body area, the scene's first, and what was made of a scan stands for it.
//
// It is read when a scan begins a scene, and not again: while any of the volumes stays that it was read for, it stays
// in force, whatever else joins, goes or changes its place in the list. Only then does a change by hand reach the file,
// so that nothing can overwrite what was not read yet. What other viewers save there for other body areas stays.
class SceneAlignment {
public:
    explicit SceneAlignment(const DataSynk& scene);

    // Main thread, after each change of the list or of the body area. Lays a new scene as its file tells, and scans
    // that join on those that are there.
    void Follow();
    void Leave();   // before the program itself lays everything anew: the next Follow finds a new scene

    // By the user, on any thread. A volume that was moved by itself is registered with the others.
    void Change(const std::function<void()>& change, const std::shared_ptr<BasicVolumeTexture>& moved = nullptr);
    void Arrange(const std::function<void()>& change);   // by the program: nobody's work, and not worth a file

    const std::shared_ptr<AlignmentFiles> files;

private:
    struct Scene;
    bool IsInForce(const Scene& now) const;
    bool IsFollowed(const std::shared_ptr<BasicVolumeTexture>& volume) const;
    Alignment TakeFileOf(BasicVolumeTexture& scan);
    void Begin(const Scene& now);
    void PassOnToFirst(const Scene& now);
    void FollowFile(const Scene& now);
    void Lay(const Scene& now);
    void PlaceJoining(const Scene& now) const;
    void LayOn(const std::vector<std::shared_ptr<BasicVolumeTexture>>& placed, BasicVolumeTexture& joining) const;
    void Register(const Scene& now, const BasicVolumeTexture& moved) const;
    glm::dmat4 WayToFile(const BasicVolumeTexture& scan) const;
    String Describe(const Scene& now);
    void Save(const Scene& now, const String& text);

    const DataSynk& scene;

    Mutex lock;                                                // guards all below; taken before any other
    std::weak_ptr<const TemplateGeometry> opening;             // of the body area
    std::vector<std::weak_ptr<BasicVolumeTexture>> followed;   // none while no alignment is in force
    std::shared_ptr<const ScanMark> owner;
    String path, savedText;                 // of the owner's file
    Alignment file;                         // also of other body areas
    std::optional<Alignment::Area> older;   // the file keeps it for this body area until a hand moves something
    bool isByHand = false;                  // template or scans were moved since the scene began
};

}
