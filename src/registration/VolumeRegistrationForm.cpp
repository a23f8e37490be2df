#include "registration/VolumeRegistrationForm.h"

#include "document/Features.h"
#include "gl/mesh/BoxCorners.h"
#include "gui/HeadControl.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MakeForm.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/layouts/Arrange.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "registration/FormConstants.h"
#include "registration/RegisteredScans.h"
#include "registration/Registration2DView.h"
#include "registration/ToolButtons.h"
#include "template/ChangeDrawSettings.h"
#include "template/OpenScene.h"
#include "template/alignment/SceneRegistration.h"
#include "template/alignment/StructurePlace.h"
#include "volume/VolumeTexture.h"

#include <glm/common.hpp>
#include <glm/vector_relational.hpp>

#include <algorithm>
#include <utility>

namespace osmara {

VolumeRegistrationForm::VolumeRegistrationForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, HasCloseBox),
      views{MakeControl<Registration2DView>("VolumeAxial", AxialPlane),
            MakeControl<Registration2DView>("VolumeSagittal", SagittalPlane),
            MakeControl<Registration2DView>("VolumeCoronal", CoronalPlane)}
{
    resizableLeft = resizableRight = resizableTop = resizableBottom = true;
}

VolumeRegistrationForm::~VolumeRegistrationForm() = default;

void VolumeRegistrationForm::Connect()
{
    Form::Connect();
    SetText("Volume Registration");
    const auto pan = MakePanButton();
    const auto zoomIn = MakeZoomInButton(), zoomOut = MakeZoomOutButton();
    bindings.Bind(pan, &CurrentDrawSettings::PanViews);
    Listen(zoomIn->clicked, [](auto) { ZoomKeyViews(ZoomStep); });
    Listen(zoomOut->clicked, [](auto) { ZoomKeyViews(1 / ZoomStep); });
    Listen(BodyAreaClosed, [this] { Hide(); });

    const auto viewRow = MakeControl<EqualHorizontalLayout>(ViewSpacing);
    for (const auto& view : views)
        viewRow->AddContent(view);
    const auto buttonColumn = Column({pan, zoomIn, zoomOut});
    SetContent(Row({buttonColumn, MakeControl<StretchFullLayout>(viewRow)}));
}

// Whether the centre of the other scan is within the box of this one, which reaches from the origin to its extent.
static bool ContainsCentreOf(const BodyArea& area, const BasicVolumeTexture& scan, const BasicVolumeTexture& other)
{
    const glm::dmat4 scanFromOther = glm::inverse(SceneFromVolume(area, scan)) * SceneFromVolume(area, other);
    const glm::dvec3 centreInScan(scanFromOther * other.GetHalfExtent());
    return glm::all(glm::greaterThanEqual(centreInScan, glm::dvec3(0))) &&
           glm::all(glm::lessThanEqual(centreInScan, scan.GetExtentMm()));
}

static bool AreFarApart(const BodyArea& area, const BasicVolumeTexture& one, const BasicVolumeTexture& other)
{
    return !ContainsCentreOf(area, one, other) && !ContainsCentreOf(area, other, one);
}

// Begins to register this scan, and shows the form. If the scan belongs to no set, this only shows the form.
void VolumeRegistrationForm::OpenForVolume(const std::shared_ptr<BasicVolumeTexture>& volume)
{
    if (volume && volume->GetParent())
        BeginRegistration(volume);
    Show(InFront);
}

void VolumeRegistrationForm::BeginRegistration(const std::shared_ptr<BasicVolumeTexture>& movedScan)
{
    EndRegistration();   // of the previous scan
    registration = std::make_unique<RegisteredScans>(movedScan);
    for (const auto& view : views)
        view->SetTexture(movedScan);
    MoveViewsToDistantScans();
}

// Called on the main thread when the form was hidden. Does nothing if no scan is being registered.
void VolumeRegistrationForm::EndRegistration()
{
    registration.reset();
    for (const auto& view : views)
        view->SetTexture(nullptr);
    wereSomeFarApart = false;   // so that ZoomOutToDistantScans also resets the user's zoom for the next scan
}

// If the scans are far apart, shows the reference scan in the axial and coronal views, and the centre of the moved scan
// in the sagittal one. From there, the user can drag it to the reference scan.
void VolumeRegistrationForm::MoveViewsToDistantScans()
{
    const auto area = GetOpenBodyArea();
    const auto movedScan = registration->movedScan, referenceScan = registration->FindReferenceScan();
    if (!area || !referenceScan || !AreFarApart(*area, *referenceScan, *movedScan))
        return;

    // Each view shows the slice through the click position, so all three now show the reference scan. Only the sagittal
    // slice depends on x, which is then replaced.
    area->KeepClickPositionInside({referenceScan});
    const glm::dmat4 viewFromMovedScan = area->GetCurrentMatrices().viewMatrix * SceneFromVolume(*area, *movedScan);
    const glm::dvec4 centreInView = viewFromMovedScan * movedScan->GetHalfExtent();
    area->placement.Change([&](TemplatePlacement& placement) { placement.clickPosition.x = centreInView.x; });
}

// Called in each frame. Closes the form if the scan that is being registered was removed, as by another form.
void VolumeRegistrationForm::OnUpdate()
{
    bindings.Update();
    if (!registration)
        return;
    const auto set = GetVolumeSet();
    const auto volumes = set ? set->GetTextures() : VolumeTexture::Volumes();
    const bool wasRemoved = std::ranges::find(volumes, registration->movedScan) == volumes.end();
    if (wasRemoved) {
        Hide();
        return;
    }

    registration->Update(volumes);
    ZoomOutToDistantScans();
}

// Returns the zoom factor at which the view shows the whole scan, or 1 if it does so anyway. This ignores how far the
// user has zoomed, so that zooming remains possible.
static double FindZoomToShowScan(const BasicVolumeTexture& scan, const Registration2DView& view, const BodyArea& area,
                                 const TemplatePlacement& placement)
{
    constexpr double usedHalf = 0.45;   // half of the view's width and height, without the margins
    const double usedWidth = usedHalf * view.width, usedHeight = usedHalf * view.height;
    const double userZoom = placement.viewScale;   // GetFitScale contains it
    const double pixelsPerMm = area.GetFitScale(view.width, view.height) / userZoom;

    const glm::dmat4 viewFromScan = placement.ViewMatrix(area.GetExtentMm()) * SceneFromVolume(area, scan);
    double zoom = 1;
    for (const glm::dvec4& corner : TransformBoxCorners(scan.GetExtentMm(), viewFromScan)) {
        const glm::dvec4 pixelsFromMiddle = glm::abs(view.plane.orientation * corner) * pixelsPerMm;
        zoom = std::min({zoom, usedWidth / pixelsFromMiddle.x, usedHeight / pixelsFromMiddle.y});
    }
    return zoom;
}

// Returns the zoom factor at which all views show the moved scan and the distant ones. 1 if there are no distant ones.
double VolumeRegistrationForm::FindZoomToShowAll(const Volumes& distantVolumes, const BodyArea& area) const
{
    const TemplatePlacement placement = area.placement.Get();
    double zoom = 1;
    for (const auto& volume : distantVolumes)
        for (const auto& view : views)
            zoom = std::min({zoom, FindZoomToShowScan(*volume, *view, area, placement),
                             FindZoomToShowScan(*registration->movedScan, *view, area, placement)});
    return zoom;
}

static VolumeTexture::Volumes FindDistantVolumes(const VolumeTexture::Volumes& volumes,
                                                 const BasicVolumeTexture& movedScan, const BodyArea& area)
{
    VolumeTexture::Volumes distantVolumes;
    for (const auto& volume : volumes)
        if (AreFarApart(area, *volume, movedScan))
            distantVolumes.push_back(volume);
    return distantVolumes;
}

// The user may have zoomed in so far that only one of two distant scans would be visible.
static void ResetUserZoom(BodyArea& area)
{
    area.placement.Change([](TemplatePlacement& placement) { placement.viewScale = 1; });
}

// Called in each frame. Zooms out to show both scans, however far apart their scanners placed them. Zooms in again when
// one was moved to the other.
void VolumeRegistrationForm::ZoomOutToDistantScans()
{
    const auto area = GetOpenBodyArea();
    const auto set = GetVolumeSet();
    const bool isDragging = LastGuiMouseEvent().leftDown;
    if (!area || !set || isDragging)
        return;

    const Volumes visibleVolumes = set->GetShownTextures();
    const Volumes distantVolumes = FindDistantVolumes(visibleVolumes, *registration->movedScan, *area);
    const bool areSomeFarApart = !distantVolumes.empty();
    if (areSomeFarApart && !wereSomeFarApart)   // only once, so that the user can zoom in again
        ResetUserZoom(*area);
    wereSomeFarApart = areSomeFarApart;

    const double zoom = FindZoomToShowAll(distantVolumes, *area);
    const bool zoomsInAgain = zoom == 1 && views.front()->zoomFactor < 1;
    if (zoomsInAgain)
        area->KeepClickPositionInside(visibleVolumes);   // they may now be away from the point that the views show
    for (const auto& view : views)
        view->zoomFactor = zoom;
}

// May be called on any thread.
void VolumeRegistrationForm::Hide()
{
    // "Translate" also works in the form "Key", which has no button to switch it off. So it ends with this form.
    if (!hidden)
        ChangeDrawSettings([](CurrentDrawSettings& settings) { settings.PanViews = false; });
    Form::Hide();
    RunOnGuiThread("VolumeRegistrationForm::OnClose", [self = SharedFromThisAs<VolumeRegistrationForm>()] {
        if (self->hidden)   // not if it was shown again in the meantime
            self->EndRegistration();
    });
}

// --- In the program

// Returns the selected volume. For a dose, returns the scan on which it was planned, or null if that is the first scan.
static std::shared_ptr<BasicVolumeTexture> FindScanToMove()
{
    const auto selected = GetSelectedVolume();
    const bool isDose = selected && selected->scanIdentity->planningScan;
    if (!isDose)
        return selected;
    const auto scan = GetVolumeSet()->FindScan(*selected->scanIdentity->planningScan);
    const bool canBeMoved = scan && scan != FindFirstScan(*DataSynkInstance.Get());
    return canBeMoved ? scan : nullptr;
}

static void OpenForSelectedVolume()
{
    const auto form = VolumeRegistrationFormInstance.Get();
    const auto scan = FindScanToMove();
    if (!form)   // there is none on a thin client
        return;
    if (scan)
        form->OpenForVolume(scan);
    else
        ShowMessageBox("Error", "Please select the volume that shall be registered.");
}

void RegisterSelectedVolume()
{
    PostToGuiThread("VolumeRegistrationForm::OpenForVolume", [] { OpenForSelectedVolume(); });
}

// Adds the form "Volume Registration", except on a thin client. There `make` returns null, and the tool is skipped.
void AddVolumeRegistration(FeatureTable& table)
{
    table.forms[ToolForm::VolumeRegistration].make = []() -> std::shared_ptr<Control> {
        if (IsThinClient())
            return nullptr;
        constexpr int margin = 100;   // GUI pixels around the form
        return MakeForm(VolumeRegistrationFormInstance, "VolumeRegistrationForm", margin, margin,
                        GuiWidth() - 2 * margin, GuiHeight() - 2 * margin);
    };
}

}
