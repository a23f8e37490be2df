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
constexpr glm::dvec3 Extent(181, 217, 181);
constexpr glm::ivec2 EyeSize(640, 720);

// Opens a body area with as many structures and triangles as the sample brain has.
static std::shared_ptr<BodyArea> OpenBrain()
{
    AreaMeshes meshes;
    for (int i = 0; i < 125; ++i)
        meshes.emplace_back(i + 1,
                            MakeBall(Extent / 2.0 + 26.0 * glm::dvec3(i % 5 - 2, i / 5 % 5 - 2, i / 25 - 2), 16, 2500));
    WriteAreaRecords({Area}, Extent, 1);
    WriteAreaMeshes(Area, meshes);
    WriteAreaPicture(Area, Extent, 0.5f);
    LoadBodyAreaData();
    const auto area = OpenBodyAreaAndWait(Area);
    for (const auto& element : area->anatomicalStructures->GetElements())
        element->SetVisible(true, true, true, true);
    DrawSettings()->Show3DView = true;
    return area;
}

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
    const double frame = SecondsAFrame(eyes, {0, 0, -1});
    const auto camera = CameraMap.Find("HMD0");
    const double anatomy = Seconds([&] {
        for (const char* target : {"HMD3D0", "HMD3D1"})
            area.Draw3DView(FindFrameBufferObject(target).lock(), camera, glm::dmat4(1), nullptr, true, true);
        glFinish();
    });
    Report("Frame of both eyes with all panels against two 3D views", frame / anatomy, 1.3);
}

static void MeasurePointing(const BodyArea& area)
{
    constexpr int passes = 500;
    const glm::dvec3 hand(0.2, -0.2, -0.3);
    const auto aim = [&](int pass) { return Aiming(hand, {pass * 0.0004 - 0.1, 0.02, -1.34}); };
    TrackedDevices devices;
    const double pointing = Seconds([&] {
        for (int pass = 0; pass < passes; ++pass) {
            devices[RightHandDevice] = Hand(RightHandDevice, aim(pass), Touch);
            RunInputPass(devices, Milliseconds());
        }
    });

    std::vector<glm::dvec3> ends;
    for (int pass = 0; pass < passes; ++pass)
        ends.push_back(VolumeFrame3D::ToTemplateSpace(area, Ray(aim(pass)).At(10)));
    const glm::dvec3 start = VolumeFrame3D::ToTemplateSpace(area, hand);
    const double picking = Seconds([&] {
        for (const glm::dvec3& end : ends)
            area.PickPoint(start, end);
    });
    Report("Input pass that points at the anatomy against its pick", pointing / picking, 3);
}

static void MeasurePages(const EyeRenderer& eyes)
{
    DrawSettings()->Show3DView = false;
    const auto frameWith = [&](int lines) {
        String text;
        for (int i = 0; i < lines; ++i)
            text += "A line of a page, with some words in it\n";
        VRDocument::Instance()->ReportWindow->SetText(text);
        return SecondsAFrame(eyes, {1.25, 0, -1});
    };
    Report("Frame with a page of 2,000 lines against one of 20", frameWith(2000) / frameWith(20), 2);
}

int main()
{
    {
        const TemporaryFolder folder;
        if (!StartOffscreenScene(folder.Path().c_str(), 1280, 800))
            return 1;
        const OffscreenScreen screen(1280, 800);
        const auto area = OpenBrain();
        VRDocument::Instance()->BuildScene();
        EyeRenderer eyes;
        eyes.CreateEyeTargets(EyeSize);

        MeasureFrame(eyes, *area);
        MeasurePointing(*area);
        MeasurePages(eyes);
        StopBackgroundTasks(5000);
    }
    std::fflush(stdout);
    std::_Exit(0);
}
