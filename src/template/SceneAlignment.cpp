#include "template/SceneAlignment.h"

#include "foundation/DateTime.h"
#include "structures/ScanMark.h"
#include "template/AlignmentFiles.h"
#include "template/DataSynk.h"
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

bool IsSame(const glm::dmat4& written, const glm::dmat4& matrix)
{
    for (int column = 0; column < 4; ++column)
        for (int row = 0; row < 4; ++row)
            if (std::abs(written[column][row] - matrix[column][row]) > 2e-5)   // files have five decimals
                return false;
    return true;
}

// Where a voxel lies in the patient is told by the images alone. The same ones may come again from another place, when
// somebody has repaired what they tell, and what was made for the former one then means nothing.
bool IsMadeFor(const Alignment::Local& local, const BasicVolumeTexture& scan)
{
    return local.scanner ? IsSame(*local.scanner, scan.GetScannerMatrix()) : IsSame(local.fixed, scan.GetImageMatrix());
}
bool IsMadeFor(const Alignment::Registered& entry, BasicVolumeTexture& scan)
{
    return entry.name == scan.name && entry.hash == scan.GetDataHash() &&
           (!entry.scanner || IsSame(*entry.scanner, scan.GetScannerMatrix()));
}

// Where a file has a scan: as its own, or as one that was laid on that.
std::optional<Alignment::Registered> FindPlace(const Alignment& read, BasicVolumeTexture& scan)
{
    if (read.local && read.scanHash == scan.mark->hash && IsMadeFor(*read.local, scan))
        return Alignment::Registered{{}, {}, read.local->translate, read.local->rotate, {}};
    const auto found = std::ranges::find_if(read.registered, [&](const auto& entry) { return IsMadeFor(entry, scan); });
    return found == read.registered.end() ? std::nullopt : std::optional(*found);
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

// Where the set stands, told as if the scan had come alone: another one may have been the first before, with another
// origin, and next time this scan may come without it.
VolumePlacement PlaceOfScan(const VolumeTexture& set, const BasicVolumeTexture& scan)
{
    VolumePlacement place = set.placement.Get();
    const glm::dvec4 origin = VolumeTexture::FindOrigin(scan);
    if (origin == place.origin)
        return place;
    const glm::dvec3 middle(set.GetCenter() + place.origin);
    const auto whereItIs = [&] { return VolumeTexture::Compose(place, middle - glm::dvec3(place.origin))[3]; };
    const glm::dvec4 before = whereItIs();
    place.origin = origin;
    place.translation += before - whereItIs();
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
    PlaceRegistered(now);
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
        for (const auto& volume : now.volumes)   // the others lie anew on the first when that was moved
            if (volume != now.scan && (volume == moved || moved == now.scan))
                Register(*volume);
    const Alignment::Area& present = file.areas[now.area->GetNumber()];
    const Alignment::Area former = present;
    String text = Describe(now);
    if (text == savedText)
        return;
    isByHand = isByHand || former.bodyArea != present.bodyArea || former.global != present.global;
    if (!files->IsWaiting(path)) {
        FollowFile(now);
        text = file.Write(now.area->GetNumber());
    }
    Save(text);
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

void SceneAlignment::Begin(const Scene& now)
{
    file = TakeFileOf(*now.scan);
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
    std::vector<Alignment::Registered> others = std::move(file.registered);
    std::erase_if(others, [&](const auto& entry) { return IsMadeFor(entry, *now.scan); });
    if (file.local)
        others.push_back({owner->name, owner->hash, file.local->translate, file.local->rotate, file.local->scanner,
                          DateTime::Now().Seconds()});
    file = TakeFileOf(*now.scan);
    UpdateOlderText(file, *now.scan);
    // Its own file tells how others lay on it before. That holds no more for those that lie there now.
    std::erase_if(file.registered, [&](const Alignment::Registered& own) {
        return std::ranges::any_of(others, [&](const auto& other) { return own.IsSameScan(other); }) ||
               std::ranges::any_of(now.volumes,
                                   [&](const auto& volume) { return IsFollowed(volume) && IsMadeFor(own, *volume); });
    });
    file.registered.insert(file.registered.end(), others.begin(), others.end());
    const bool hadNone = !file.Find(now.area->GetNumber());
    savedText = Describe(now);
    if (isByHand || hadNone)
        Save(savedText);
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

// Of the scans that have joined. What was made of a scan came to lie there.
void SceneAlignment::PlaceRegistered(const Scene& now)
{
    VolumeTexture::Volumes placed{now.scan}, joining;
    for (const auto& volume : now.volumes)
        if (volume != now.scan && !volume->isDerived && !volume->mark->plannedOn)
            (IsFollowed(volume) ? placed : joining).push_back(volume);
    for (const auto& volume : joining) {
        LayOn(placed, *volume);
        placed.push_back(volume);
    }
}

// As it was laid last on any of those that are there. Each file that knows both tells how, whoever was the first then;
// but the template's own picture lies elsewhere each time, and only its own file counts there.
void SceneAlignment::LayOn(const VolumeTexture::Volumes& placed, BasicVolumeTexture& joining) const
{
    std::vector<Alignment> known{file};
    const auto addFileOf = [&](const BasicVolumeTexture& scan) {
        if (scan.mark != owner)
            known.push_back(Alignment::Read(files->Read(files->FindPath(scan.mark->name, scan.mark->hash))));
    };
    addFileOf(joining);
    for (const auto& scan : placed)
        addFileOf(*scan);

    int64_t latest = -1;
    VolumePlacement place = joining.placement.Get();
    const glm::dvec3 centre = joining.GetExtentMm() / 2.0;
    for (const Alignment& read : known) {
        const auto former = FindPlace(read, joining);
        if (!former)
            continue;
        for (const auto& scan : placed) {
            if (&read != &known.front() && scene.IsOwnPicture(*scan))
                continue;
            const auto under = FindPlace(read, *scan);
            const int64_t laidAt = under ? std::max(former->laidAt, under->laidAt) : -1;
            if (laidAt <= latest)
                continue;
            latest = laidAt;
            const VolumePlacement present = scan->placement.Get();
            const glm::dvec3 pivot = scan->GetExtentMm() / 2.0;
            const glm::dmat3 turn = NearestRotation(glm::dmat3(present.rotation * glm::inverse(under->rotate)));
            const glm::dvec3 way = centre + glm::dvec3(former->translate) - pivot - glm::dvec3(under->translate);
            place.translation = {pivot + glm::dvec3(present.translation) + turn * way - centre, former->translate.w};
            place.rotation = glm::dmat4(turn) * former->rotate;
        }
    }
    if (latest >= 0)
        joining.placement.Set(place);
}

void SceneAlignment::Register(BasicVolumeTexture& moved)
{
    const VolumePlacement place = moved.placement.Get();
    const Alignment::Registered entry{moved.name,     moved.GetDataHash(),      place.translation,
                                      place.rotation, moved.GetScannerMatrix(), DateTime::Now().Seconds()};
    std::erase_if(file.registered, [&](const auto& other) { return other.IsSameScan(entry); });
    file.registered.push_back(entry);
}

String SceneAlignment::Describe(const Scene& now)
{
    const auto& scan = now.scan;
    const TemplatePlacement place = now.area->placement.Get();
    const VolumePlacement global = PlaceOfScan(*now.set, *scan), local = scan->placement.Get();
    file.areas[now.area->GetNumber()] = {
        .bodyArea = {{place.templateTranslate, place.templateRotate, place.templateScale, place.templateShear}},
        .view = {{place.viewTranslate, place.viewRotate, place.viewScale, place.viewOrientation}},
        .global = {{global.translation, global.rotation, global.scale}}};
    file.local = {{local.translation, local.rotation, local.scale, scan->GetImageMatrix()},
                  local.origin,
                  scan->GetScannerMatrix()};
    if (!scan->isDerived)
        file.thresholds = {scan->GetLower(), scan->GetUpper(), scan->threshold};
    file.scanHash = owner->hash;
    return file.Write(now.area->GetNumber());
}

void SceneAlignment::Save(const String& text)
{
    savedText = text;
    files->Save(path, text);
}

}
