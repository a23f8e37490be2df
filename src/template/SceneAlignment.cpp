#include "template/SceneAlignment.h"

#include "foundation/Log.h"
#include "structures/ScanMark.h"
#include "template/AlignmentFiles.h"
#include "template/DataSynk.h"
#include "template/Registration.h"
#include "template/ScenePlacement.h"
#include "volume/VolumeTexture.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace osmara {

// What is in the scene at this moment. Without a body area or volumes there is nothing to align.
struct SceneAlignment::Scene {
    explicit Scene(const DataSynk& scene)
        : area(scene.GetBodyArea()), set(scene.GetVolumeTexture()),
          volumes(set ? set->GetTextures() : VolumeTexture::Volumes())
    {
        if (volumes.empty())
            return;
        scan = set->FindScan(*volumes.front()->mark);
        if (!scan)
            scan = volumes.front();   // a dose without its scan
    }
    explicit operator bool() const { return area && scan; }

    const std::shared_ptr<BodyArea> area;
    const std::shared_ptr<VolumeTexture> set;
    const VolumeTexture::Volumes volumes;
    std::shared_ptr<BasicVolumeTexture> scan;   // whose alignment it is, or what stands for it
};

namespace {

// --- From the file

// A volume without any size on an axis could not be placed at all.
glm::dvec4 UsableScale(glm::dvec4 scale)
{
    constexpr double smallest = std::numeric_limits<float>::epsilon();
    for (int axis = 0; axis < 3; ++axis)
        if (std::abs(scale[axis]) < smallest)
            scale[axis] = smallest;
    return scale;
}

VolumePlacement PlacementOf(const Alignment::Global& read, const glm::dvec4& origin)
{
    return {read.translate, glm::dmat4(NearestRotation(glm::dmat3(read.rotate))), UsableScale(read.scale), origin};
}

// Where a voxel lies in the patient is told by the images alone. The same ones may come again from another place, when
// somebody has repaired what they tell, and what was made for the former one then means nothing.
bool IsMadeFor(const Alignment::Local& local, const BasicVolumeTexture& scan)
{
    return local.scanner ? IsAsWritten(*local.scanner, scan.GetScannerMatrix())
                         : IsAsWritten(local.fixed, scan.GetImageMatrix());
}
bool IsMadeFor(const Alignment::Registered& entry, BasicVolumeTexture& scan)
{
    return entry.name == scan.name && entry.hash == scan.GetDataHash() &&
           (!entry.scanner || IsAsWritten(*entry.scanner, scan.GetScannerMatrix()));
}

// Others go where their scan is.
bool IsPlacedAlone(const BasicVolumeTexture& volume)
{
    return !volume.isDerived && !volume.mark->plannedOn;
}

// Of a volume in the set, which moves and turns but is never stretched.
void Move(VolumePlacement& place, const glm::dmat4& way, const glm::dvec3& centre)
{
    const glm::dvec3 middle(way * glm::dvec4(centre + glm::dvec3(place.translation), 1));
    place.translation = {middle - centre, place.translation.w};
    place.rotation = glm::dmat4(NearestRotation(glm::dmat3(way))) * place.rotation;
}

// In files from before scans had a hash, a set turns about a point that lies as far from the middle of its first volume
// as that lies from the scanner's own origin. This much the set must move for all to stay where it was.
glm::dvec4 WayFromFormerPlace(const Alignment::Global& global, const BasicVolumeTexture& scan)
{
    const VolumePlacement place = PlacementOf(global, VolumeTexture::FindOrigin(scan));
    const glm::dvec3 centre(scan.GetInverseModelMatrix() * scan.GetHalfExtent() - place.origin);
    VolumePlacement former = place;
    former.origin = scan.placement.Get().translation;
    const glm::dvec3 formerCentre(scan.GetHalfExtent() - former.origin);
    former.origin -= scan.GetInverseModelMatrix() * glm::dvec4(scan.spacingMm / 2.0, 0);   // to the box's corner
    return VolumeTexture::Compose(former, formerCentre)[3] - VolumeTexture::Compose(place, centre)[3];
}

void UpdateOlderText(Alignment& read, const BasicVolumeTexture& scan)
{
    const auto older = read.areas.find(Alignment::AnyArea);
    if (read.scanHash.empty() && older != read.areas.end() && older->second.global)
        older->second.global->translate += WayFromFormerPlace(*older->second.global, scan);
}

void Apply(const Alignment::Area& read, TemplatePlacement& place)
{
    if (read.bodyArea) {
        place.templateTranslate = read.bodyArea->translate;
        place.templateRotate = read.bodyArea->rotate;
        place.templateScale = read.bodyArea->scale;
        place.templateShear = read.bodyArea->shear;
    }
    if (read.view) {
        place.viewTranslate = read.view->translate;
        place.viewRotate = read.view->rotate;
        place.viewScale = read.view->scale;
    }
    place.LimitScales();
}

// --- To the file

// Where the set stands, told as if the scan had come alone, from where its file has it: another one may have been the
// first before, with another origin, and next time this scan may come without it.
VolumePlacement PlaceOfScan(const VolumeTexture& set, const BasicVolumeTexture& scan, const glm::dmat4& toFile)
{
    VolumePlacement place = set.placement.Get();
    const glm::dmat4 before = VolumeTexture::Compose(place, glm::dvec3(set.GetCenter())) * glm::inverse(toFile);
    const glm::dvec4 present = scan.GetInverseModelMatrix() * scan.GetHalfExtent(), middle = toFile * present;
    place.origin = VolumeTexture::FindOrigin(scan) + middle - present;
    place.rotation = place.rotation * glm::inverse(glm::dmat4(NearestRotation(glm::dmat3(toFile))));
    place.translation += before[3] - VolumeTexture::Compose(place, glm::dvec3(middle - place.origin))[3];
    return place;
}

}

// --- In force

SceneAlignment::SceneAlignment(const DataSynk& scene) : files(std::make_shared<AlignmentFiles>()), scene(scene) {}

bool SceneAlignment::IsInForce(const Scene& now) const
{
    return now && opening.lock() == now.area->GetGeometry() &&
           std::ranges::any_of(now.volumes, [&](const auto& volume) { return IsFollowed(volume); });
}

bool SceneAlignment::IsFollowed(const std::shared_ptr<BasicVolumeTexture>& volume) const
{
    return std::ranges::any_of(followed, [&](const auto& known) { return known.lock() == volume; });
}

void SceneAlignment::Leave()
{
    MutexLock guard(lock);
    followed.clear();
}

void SceneAlignment::Follow()
{
    MutexLock guard(lock);
    const Scene now(scene);
    if (IsInForce(now)) {
        PassOnToFirst(now);
    } else {
        followed.clear();
        if (!now)
            return;
        Begin(now);
    }
    PlaceJoining(now);
    followed.assign(now.volumes.begin(), now.volumes.end());
    opening = now.area->GetGeometry();
}

void SceneAlignment::Change(const std::function<void()>& change, const std::shared_ptr<BasicVolumeTexture>& moved)
{
    MutexLock guard(lock);
    const Scene now(scene);
    const bool isInForce = IsInForce(now);
    if (isInForce)
        PassOnToFirst(now);
    change();
    if (!isInForce)
        return;
    if (moved)
        Register(now, *moved);
    const Alignment::Area& present = file.areas[now.area->GetNumber()];
    const Alignment::Area former = present;
    String text = Describe(now);
    if (text == savedText)
        return;
    isByHand = isByHand || former.bodyArea != present.bodyArea || former.global != present.global;
    if (isByHand)
        older.reset();
    if (!files->IsWaiting(path)) {
        FollowFile(now);
        text = file.Write(now.area->GetNumber());
    }
    Save(now, text);
}

void SceneAlignment::Arrange(const std::function<void()>& change)
{
    MutexLock guard(lock);
    change();
    if (const Scene now(scene); IsInForce(now))
        savedText = Describe(now);
}

// --- Whose it is

Alignment SceneAlignment::TakeFileOf(BasicVolumeTexture& scan)
{
    owner = scan.mark;
    path = files->FindPath(owner->name, owner->hash);
    String text = files->Read(path);
    if (text.empty() && !scan.isDerived)   // older files of some scans go by the voxels that are shown
        text = files->Read(files->FindPath(owner->name, scan.GetDataHash()));

    Alignment read = Alignment::Read(text), part;
    if (scene.IsOwnPicture(scan))   // it lies on its template at each opening
        part.registered = read.registered;
    else if (read.local && !IsMadeFor(*read.local, scan))
        part.thresholds = read.thresholds;
    else
        return read;
    return part;
}

// By numbers, since names may be a patient's.
static void LogOwner(const ScanMark& scan, const char* state)
{
    Log("The scene stands on series '" + scan.seriesUid + "', voxels " + scan.hash.Substring(0, 8) + ", " + state);
}

void SceneAlignment::Begin(const Scene& now)
{
    file = TakeFileOf(*now.scan);
    LogOwner(*owner, file.Find(now.area->GetNumber()) ? "as it was saved" : "not aligned yet");
    older.reset();
    if (file.local)
        now.scan->placement.Set(PlacementOf(*file.local, file.local->origin));
    UpdateOlderText(file, *now.scan);
    Lay(now);
    savedText = Describe(now);
    isByHand = false;
}

// What is in force becomes that of another scan. An older alignment of its own is replaced only when the present one is
// the work of somebody's hand.
void SceneAlignment::PassOnToFirst(const Scene& now)
{
    if (now.scan->mark == owner)
        return;
    file = TakeFileOf(*now.scan);
    UpdateOlderText(file, *now.scan);
    const Alignment::Area* const own = file.Find(now.area->GetNumber());
    const bool isWanted = isByHand || !own;
    older = isWanted ? std::nullopt : std::optional(*own);
    savedText = Describe(now);
    if (isWanted)
        Save(now, savedText);
    LogOwner(*owner, "as the former one did");
}

// Another viewer may have saved meanwhile: this scan in another body area, or another scan in the file that was free.
void SceneAlignment::FollowFile(const Scene& now)
{
    path = files->FindPath(owner->name, owner->hash);
    const Alignment saved = Alignment::Read(files->Read(path));
    if (saved.local && IsMadeFor(*saved.local, *now.scan))
        for (const auto& [number, area] : saved.areas)
            if (number != now.area->GetNumber() && number != Alignment::AnyArea)
                file.areas[number] = area;
}

// --- Laying and describing

void SceneAlignment::Lay(const Scene& now)
{
    if (file.thresholds) {
        now.scan->SetWindow(file.thresholds->minimum, file.thresholds->maximum);
        now.scan->threshold = file.thresholds->threshold;
        now.scan->UpdateTransferFunction();
    }

    const Alignment::Area* const read = file.Find(now.area->GetNumber());
    ScenePlacement together;
    together.bodyArea = now.area->placement.Get();
    together.bodyArea.ResetTransforms();
    together.extentMm = now.area->GetExtentMm();
    together.scans.origin = VolumeTexture::FindOrigin(*now.scan);
    if (read)
        Apply(*read, together.bodyArea);
    if (read && read->global)
        together.scans = PlacementOf(*read->global, together.scans.origin);
    now.set->placement.Set(together.scans);
    together.centre = now.set->GetCenter();
    if (read && read->global && read->global->fixed != glm::dmat4(1)) {
        together.UnbendScans(read->global->fixed);
        now.set->placement.Set(together.scans);
    }
    now.area->placement.Set(together.bodyArea);
}

void SceneAlignment::PlaceJoining(const Scene& now) const
{
    VolumeTexture::Volumes placed{now.scan}, joining;
    for (const auto& volume : now.volumes)
        if (volume != now.scan && IsPlacedAlone(*volume))
            (IsFollowed(volume) ? placed : joining).push_back(volume);
    for (const auto& volume : joining) {
        LayOn(placed, *volume);
        placed.push_back(volume);
    }
}

// As somebody has laid it on one of those that are there; else as the scanner has it. That holds for scans of one frame
// of reference, and for want of any for the first one. The template's own picture lies elsewhere each time.
void SceneAlignment::LayOn(const VolumeTexture::Volumes& placed, BasicVolumeTexture& joining) const
{
    const glm::dvec3 centre = joining.GetExtentMm() / 2.0;
    const auto put = [&](const glm::dmat4& setFromVolume) {
        const glm::dmat4 way = setFromVolume * joining.GetModelMatrix();
        joining.placement.Change([&](VolumePlacement& place) { Move(place, way, centre); });
    };
    for (const auto& scan : placed)
        if (const auto way = FindRegistration(*files, scene, *scan, joining)) {
            put(scan->GetInverseModelMatrix() * *way);
            return;
        }

    BasicVolumeTexture& first = *placed.front();
    const auto entry =
        std::ranges::find_if(file.registered, [&](const auto& known) { return IsMadeFor(known, joining); });
    if (entry != file.registered.end()) {
        const glm::dmat4 wayFromFile = glm::inverse(WayToFile(first));
        joining.placement.Change([&](VolumePlacement& place) {
            place.translation = entry->translate;
            place.rotation = entry->rotate;
            Move(place, wayFromFile, centre);
        });
        SaveRegistration(*files, scene, first, joining);
        return;
    }

    const auto near =
        std::ranges::find_if(placed, [&](const auto& scan) { return scan->mark->SharesFrameWith(*joining.mark); });
    const BasicVolumeTexture& base = near == placed.end() ? first : **near;
    if (!scene.IsOwnPicture(base) && base.GetModelMatrix() != base.GetScannerMatrix())
        put(base.GetInverseModelMatrix() * base.GetScannerMatrix() * glm::inverse(joining.GetScannerMatrix()));
}

// It is laid on the first one, and so on all that lie there, but not away from other series of its own examination.
void SceneAlignment::Register(const Scene& now, const BasicVolumeTexture& moved) const
{
    const ScanMark& first = *now.scan->mark;
    if (&moved != now.scan.get() && !IsPlacedAlone(moved))
        return;
    for (const auto& volume : now.volumes) {
        const bool isOfItsOwn = moved.mark->SharesFrameWith(*volume->mark) && !first.SharesFrameWith(*volume->mark);
        if (volume.get() != &moved && (volume == now.scan || (IsPlacedAlone(*volume) && !isOfItsOwn)))
            SaveRegistration(*files, scene, moved, *volume);
    }
}

// From where the scan stands in the set to where its file has it, which is where the scanner put it unless an older
// file tells otherwise: it may have been laid on another one, and next time it comes alone.
glm::dmat4 SceneAlignment::WayToFile(const BasicVolumeTexture& scan) const
{
    if (scene.IsOwnPicture(scan))
        return glm::dmat4(1);
    if (!file.local)
        return glm::inverse(scan.GetScannerMatrix()) * scan.GetModelMatrix();
    const VolumePlacement inFile = PlacementOf(*file.local, file.local->origin), present = scan.placement.Get();
    const auto matrixOf = [centre = scan.GetExtentMm() / 2.0](const VolumePlacement& place) {
        return VolumeTexture::Compose({place.translation, place.rotation}, centre);
    };
    return inFile == present ? glm::dmat4(1) : matrixOf(inFile) * glm::inverse(matrixOf(present));
}

String SceneAlignment::Describe(const Scene& now)
{
    const auto& scan = now.scan;
    const TemplatePlacement place = now.area->placement.Get();
    const glm::dmat4 toFile = WayToFile(*scan);
    const VolumePlacement global = PlaceOfScan(*now.set, *scan, toFile);
    file.areas[now.area->GetNumber()] = {
        .bodyArea = {{place.templateTranslate, place.templateRotate, place.templateScale, place.templateShear}},
        .view = {{place.viewTranslate, place.viewRotate, place.viewScale, place.viewOrientation}},
        .global = {{global.translation, global.rotation, global.scale}}};
    if (!file.local) {
        VolumePlacement local = scan->placement.Get();
        Move(local, toFile, scan->GetExtentMm() / 2.0);
        file.local = {{local.translation, local.rotation, local.scale, scan->GetImageMatrix()}, local.origin, {}};
    }
    file.local->scanner = scan->GetScannerMatrix();
    if (!scan->isDerived)
        file.thresholds = {scan->GetLower(), scan->GetUpper(), scan->threshold};
    file.scanHash = owner->hash;
    return file.Write(now.area->GetNumber());
}

void SceneAlignment::Save(const Scene& now, const String& text)
{
    savedText = text;
    if (!older) {
        files->Save(path, text);
        return;
    }
    Alignment kept = file;
    kept.areas[now.area->GetNumber()] = *older;
    files->Save(path, kept.Write(now.area->GetNumber()));
}

}
