// Measures what the headset's scene costs in addition to the anatomy: a frame with all panels, pointing at a structure,
// and a long page.

#include "bench/Bench.h"
#include "foundation/DateTime.h"
#include "gl/tests/host/MeshSamples.h"
#include "gl/textures/FrameBufferObject.h"
#include "template/tests/SampleArea.h"
#include "template/tests/programs/OffscreenScene.h"
#include "testing/TemporaryFolder.h"
#include "vr/EyeRenderer.h"
#include "vr/InputPass.h"
#include "vr/VRDocument.h"
#include "vr/kit/TextWindow3D.h"
#include "vr/scene/VolumeFrame3D.h"
#include "vr/tests/Hands.h"

using namespace osmara;

constexpr int Area = 1;
constexpr glm::dvec3 Extent(181, 217, 181);   // of the template, in millimetres
constexpr glm::ivec2 EyeSize(640, 720);

// Returns 125 balls in a cube of 5 x 5 x 5: as many structures and triangles as the sample brain has.
static AreaMeshes MakeBalls()
{
    constexpr double distance = 26, radius = 16;   // the balls overlap
    constexpr int triangles = 2500;
    AreaMeshes meshes;
    for (int z = -2; z <= 2; ++z)
        for (int y = -2; y <= 2; ++y)
            for (int x = -2; x <= 2; ++x) {
                const int id = int(meshes.size()) + 1;
                meshes.emplace_back(id, MakeBall(Extent / 2.0 + distance * glm::dvec3(x, y, z), radius, triangles));
            }
    return meshes;
}

// Writes the files of a body area into the program's folder, opens it, and shows all its structures.
static std::shared_ptr<BodyArea> OpenArea()
{
    constexpr double sliceThicknessMm = 1;
    constexpr float grey = 0.5f;
    WriteAreaRecords({Area}, Extent, sliceThicknessMm);
    WriteAreaMeshes(Area, MakeBalls());
    WriteAreaPicture(Area, Extent, grey);
    LoadBodyAreaData();
    const auto area = OpenBodyAreaAndWait(Area);
    for (const auto& structure : area->anatomicalStructures->GetElements())
        structure->SetVisible(true);
    DrawSettings()->Show3DView = true;
    return area;
}

// Returns the time for both eyes' pictures while the wearer looks at this point of the room.
static double SecondsAFrame(const EyeRenderer& eyes, const glm::dvec3& lookingAt)
{
    HeadsetFrame frame;
    frame.head = Aiming({0, 0, 0}, lookingAt);
    return Seconds([&] {
        RunGuiTasks();
        DataSynkInstance.Get()->OnUpdate();
        eyes.Render(frame);
        glFinish();
    });
}

static void MeasureFrame(const EyeRenderer& eyes, BodyArea& area)
{
    constexpr glm::dvec3 straightAhead(0, 0, -1);
    const double frame = SecondsAFrame(eyes, straightAhead);
    // That frame has created the left eye's camera and a picture of the anatomy for each eye. They are used again here.
    const auto camera = CameraMap.Find("HMD0");
    const double anatomy = Seconds([&] {
        for (const char* picture : {"HMD3D0", "HMD3D1"})
            area.Draw3DView(FindFrameBufferObject(picture).lock(), camera, glm::dmat4(1), nullptr, true, true);
        glFinish();
    });
    Report("Frame of both eyes with all panels against two 3D views", frame / anatomy, 1.3);
}

constexpr int PointingPasses = 500;
constexpr glm::dvec3 HandInRoom(0.2, -0.2, -0.3);

// Returns the pose of the right hand, which sweeps slowly over the anatomy from pass to pass.
static DevicePose PointAtAnatomy(int pass)
{
    return Aiming(HandInRoom, {pass * 0.0004 - 0.1, 0.02, -1.34});
}

static double SecondsToPoint()
{
    TrackedDevices devices;
    return Seconds([&] {
        for (int pass = 0; pass < PointingPasses; ++pass) {
            devices[RightHandDevice] = Hand(RightHandDevice, PointAtAnatomy(pass), Touch);
            RunInputPass(devices, Milliseconds());
        }
    });
}

// The yardstick for pointing: only finds the structures on the same lines.
static double SecondsToPick(const BodyArea& area)
{
    constexpr double lineLength = 10;   // metres, which is far behind the anatomy
    const glm::dvec3 start = VolumeFrame3D::ToTemplateSpace(area, HandInRoom);
    std::vector<glm::dvec3> ends;
    for (int pass = 0; pass < PointingPasses; ++pass)
        ends.push_back(VolumeFrame3D::ToTemplateSpace(area, Ray(PointAtAnatomy(pass)).At(lineLength)));
    return Seconds([&] {
        for (const glm::dvec3& end : ends)
            area.PickPoint(start, end);
    });
}

static double SecondsWithPage(const EyeRenderer& eyes, int lines)
{
    constexpr glm::dvec3 reportWindow(1.25, 0, -1);   // where VRDocument::BuildScene puts it
    String text;
    for (int i = 0; i < lines; ++i)
        text += "A line of a page, with some words in it\n";
    VRDocument::Instance()->ReportWindow->SetText(text);
    return SecondsAFrame(eyes, reportWindow);
}

int main()
{
    const TemporaryFolder folder;
    if (!StartOffscreenScene(folder.Path().c_str(), 1280, 800))
        return 1;
    const OffscreenScreen screen(1280, 800);
    const auto area = OpenArea();
    VRDocument::Instance()->BuildScene();
    EyeRenderer eyes;
    eyes.CreateEyeTargets(EyeSize);

    MeasureFrame(eyes, *area);
    const double pointing = SecondsToPoint();
    Report("Input pass that points at the anatomy against its pick", pointing / SecondsToPick(*area), 3);
    DrawSettings()->Show3DView = false;   // from here on, frames contain only the panels
    Report("Frame with a page of 2,000 lines against one of 20",
           SecondsWithPage(eyes, 2000) / SecondsWithPage(eyes, 20), 2);
    StopBackgroundTasks(5000);
    DeleteFolderAndExit(folder.Path());
}
