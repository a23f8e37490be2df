#include "registration/AutoRegistrationForm.h"

#include "document/Features.h"
#include "foundation/StopFlag.h"
#include "gl/GLScopes.h"
#include "gui/ControlGroup.h"
#include "gui/FormParts.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MakeForm.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/layouts/Arrange.h"
#include "gui/layouts/ScrollingControl.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/tasks/RunCatchingExceptions.h"
#include "gui/tasks/Workers.h"
#include "gui/widgets/Button.h"
#include "gui/widgets/DropDownBox.h"
#include "gui/widgets/ListItemControl.h"
#include "registration/ElementMetric.h"
#include "registration/FormConstants.h"
#include "registration/Imprint.h"
#include "structures/ElementManager.h"
#include "template/OpenScene.h"
#include "volume/VolumeTexture.h"

#include <GL/glew.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace osmara {
namespace {

// Returns null if there are several volumes, or none.
std::shared_ptr<BasicVolumeTexture> FindOnlyScan()
{
    const auto set = GetVolumeSet();
    const auto volumes = set ? set->GetTextures() : VolumeTexture::Volumes();
    return volumes.size() == 1 ? volumes.front() : nullptr;
}

// Adds the volumes that "Compute" has made of the scan to the scene. If it has failed, and `edges` is empty, tells the
// user why. Does nothing if the scan was closed in the meantime, because the scene may already show the next patient.
void AddScanEdges(const std::optional<ElementMetric::ScanEdges>& edges, const std::shared_ptr<BasicVolumeTexture>& scan)
{
    if (FindOnlyScan() != scan)
        return;
    if (!edges) {
        ShowMessageBox("Error", "The edges of this volume could not be computed.  It must be a grey scan, and needs " +
                                    String(ElementMetric::ScanEdgesBytesPerVoxel) +
                                    " bytes of free memory for each voxel.");
        return;
    }
    constexpr bool moveToFront = false;
    // Each new volume hides all others, so only the last one stays visible.
    for (const auto& volume : {edges->edges, edges->equalised, edges->gradientFlow}) {
        volume->CopySettingsFrom(scan);
        GetVolumeSet()->AddTexture(volume, moveToFront);
    }
}

void HideStructure(int id)
{
    constexpr bool createIfMissing = true, isVisible = false;
    ElementManager::GetElement(id, createIfMissing)->SetVisible(isVisible);
}

}

VolumeChoice::VolumeChoice(const char* boxName) : box(MakeControl<DropDownBox>(boxName, 0, 0, 500)) {}

// Series often have the same name, so each entry begins with a number, by which Get finds the volume.
void VolumeChoice::List(const VolumeTexture& set)
{
    const auto selected = Get();
    Clear();
    for (const auto& volume : set.GetTextures()) {
        listed.push_back(volume);
        const String text = String(listed.size()) + ") " + volume->GetTitle();
        box->AddItem({.text = text, .value = volume->name, .tooltip = ""});
        if (volume == selected)
            box->SelectByText(text, WithoutSignal);
    }
}

void VolumeChoice::Clear()
{
    box->Clear();
    listed.clear();
}

std::shared_ptr<BasicVolumeTexture> VolumeChoice::Get() const
{
    const size_t number = size_t(std::atoi(box->GetSelectedText().c_str()));   // 0 if nothing is selected
    return number >= 1 && number <= listed.size() ? listed[number - 1].lock() : nullptr;
}

void HistogramControl::Draw()
{
    FillRect(Color::Black);
    {
        const PushedMatrix savedMatrix;
        const PushedAttributes savedAttributes(GL_CURRENT_BIT | GL_LINE_BIT);
        // The plot draws upwards, from (0, 0) to (1, 1).
        glTranslated(0, height, 0);
        glScaled(width, -height, 1);
        glLineWidth(1);
        glColor4ub(255, 255, 255, 255);
        HistogramPlot{.bins = &bins, .channels = 1}.DrawCurves();
    }
    DrawBorder(borderColor);
}

constexpr int ListWidth = 450;

// `volumeChoice` is for the volume to which the structure should fit, and `gridChoice` for the grid that deforms the
// structure. The controls keep the names "DropTexture" and "DropAtlas".
AutoRegistrationForm::AutoRegistrationForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, HasCloseBox),
      computeButton(MakeControl<Button>("ButtonCompute", 0, 0, "Compute")), volumeChoice("DropTexture"),
      gridChoice("DropAtlas"),
      rows(MakeControl<VerticalControlGroup>("ListElements", 0, 0, ListWidth, height, Unstretched)),
      scroll(MakeControl<ScrollingControl>("ScrollElements", 0, 0, ListWidth, height)),
      histogram(MakeControl<HistogramControl>("EntropyHistogram", 0, 0, width, height))
{
    resizableLeft = resizableRight = resizableTop = resizableBottom = true;
}

void AutoRegistrationForm::Connect()
{
    Form::Connect();
    Listen(PatientClosed, [this] { OnPatientClosed(); });
    Listen(TexturesModifiedSignal, [this] { OnTexturesModified(); });

    const auto topLine = MakeTopLine();
    scroll->SetContent(rows);
    const auto listAndHistogram = MakeControl<EqualHorizontalLayout>(ViewSpacing);
    listAndHistogram->AddContent(MakeControl<StretchFullLayout>(scroll));
    listAndHistogram->AddContent(MakeControl<StretchFullLayout>(histogram));
    constexpr auto noGap = nullptr;   // except for the spacers
    SetContent(Column({topLine, DefaultSpacer(), DefaultSpacer(), Stretched(volumeChoice.box), DefaultSpacer(),
                       Stretched(gridChoice.box), listAndHistogram},
                      noGap));
}

// Makes the line with the description and the buttons. Clicks arrive on the mouse input thread, but the methods that
// they call need the main thread.
std::shared_ptr<Control> AutoRegistrationForm::MakeTopLine()
{
    const auto callOnClick = [this](const std::shared_ptr<Button>& button, const char* taskName,
                                    void (AutoRegistrationForm::*method)()) {
        Listen(button->clicked, [this, taskName, method](auto) {
            PostToGuiThread(taskName, [self = SharedFromThisAs<AutoRegistrationForm>(), method] { (*self.*method)(); });
        });
    };
    const auto refreshButton = MakeControl<Button>("ButtonRefresh", 0, 0, "Refresh");
    const auto calculateButton = MakeControl<Button>("ButtonCalculate", 0, 0, "Calculate");
    callOnClick(computeButton, "AutoRegistrationForm::OnCompute", &AutoRegistrationForm::OnCompute);
    callOnClick(refreshButton, "AutoRegistrationForm::RefreshElements", &AutoRegistrationForm::RefreshElements);
    callOnClick(calculateButton, "AutoRegistrationForm::ShowEntropy", &AutoRegistrationForm::ShowEntropy);

    const auto description = MakeLabel("LabelDescription", WidthOfText,
                                       "Please select an Element to Calculate the registration quality for");
    return Row({description, computeButton, refreshButton, calculateButton});
}

// --- The edges of the scan

// Runs on the OpenGL worker. AddScanEdges gets no volumes if this fails or the scan is removed in the meantime.
static void ComputeOnWorker(const std::shared_ptr<BasicVolumeTexture>& scan, const std::shared_ptr<Button>& button)
{
    const StopScope stopIfScanIsRemoved([&] { return !IsInScene(scan); });
    std::optional<ElementMetric::ScanEdges> edges;
    RunCatchingExceptions("ElementMetric::MakeGoalField", [&] { edges = ElementMetric::ComputeScanEdges(scan); });
    PostToGuiThread("AutoRegistrationForm::AddGoalField", [=] {
        button->Enable();
        AddScanEdges(edges, scan);
    });
}

// Called by "Compute". Does nothing unless the scan is the only volume.
void AutoRegistrationForm::OnCompute()
{
    const auto scan = FindOnlyScan();
    if (!scan || computeButton->disabled)
        return;
    computeButton->Disable();   // until the edges are computed
    PostBackgroundOpenGLTask("AutoRegistrationForm::ComputeTexture",
                             [scan, button = computeButton] { ComputeOnWorker(scan, button); });
}

// --- The lists

// Called by "Refresh": lists the structures and volumes that can be measured.
void AutoRegistrationForm::RefreshElements()
{
    const auto area = GetOpenBodyArea();
    const bool isBodyAreaOpen = area && area->GetNumber() >= 0;
    if (!isBodyAreaOpen || !GetVolumeSet())
        return;
    if (!registrationGrid)
        AddRegistrationGrid(*area);
    auto structures = ListMeshedStructures(*area->anatomicalStructures);
    std::ranges::stable_sort(
        structures, [](const auto& a, const auto& b) { return a->GetName().ToLower() < b->GetName().ToLower(); });
    ListStructures(structures);
    ListVolumes();
    Relayout();
}

// A measurement always deforms the structure by a grid. With this empty grid, the structure is measured as it is.
void AutoRegistrationForm::AddRegistrationGrid(const BodyArea& area)
{
    registrationGrid = std::make_unique<DeformationGrid>("Registration Grid", area.GetExtentMm());
    const bool isAdded = registrationGrid->AddTo(*DataSynkInstance.Get());
    if (!isAdded)   // not enough memory, as AddTo has told the user
        registrationGrid.reset();
}

// Fills the two drop-down boxes. The scene keeps its deformation grids in a list of their own, `overlayVolume`.
void AutoRegistrationForm::ListVolumes()
{
    if (const auto set = GetVolumeSet()) {
        volumeChoice.List(*set);
        gridChoice.List(*DataSynkInstance.Get()->overlayVolume);
    }
}

// Called when volumes were added to the scene or removed. The lists are only filled after "Refresh".
void AutoRegistrationForm::OnTexturesModified()
{
    if (registrationGrid && !IsInScene(registrationGrid->volume))
        registrationGrid.reset();
    const bool areListsFilled = !rows->GetChildren().empty();
    if (areListsFilled)
        ListVolumes();
    const bool isResultValid = IsInScene(measuredVolume.lock()) && IsInScene(measuredGrid.lock());
    if (!isResultValid)
        ClearResult();
}

// Makes a row for each structure. The selected one is highlighted or, before the user has selected any, the first one.
void AutoRegistrationForm::ListStructures(const std::vector<std::shared_ptr<Element>>& structures)
{
    rows->ClearChildren();
    const ControlGroup::LayoutPause pause(rows);   // updates the layout once, at the end
    for (const auto& structure : structures) {
        const int id = structure->id;
        const bool isHighlighted = selectedElement > 0 ? id == selectedElement : structure == structures.front();
        const auto row = MakeControl<ListItemControl>("ValidElement_" + String(id), ElementManager::GetElementName(id),
                                                      String(id), isHighlighted);
        Listen(row->clicked, [this, id](auto) {
            PostToGuiThread("AutoRegistrationForm::OnElementClicked",
                            [self = SharedFromThisAs<AutoRegistrationForm>(), id] { self->OnElementClicked(id); });
        });
        rows->Add(row);
        rows->Add(SingleSpacer());
    }
}

// Also called when only the body area was closed: the next one has other structures, and its grid another size.
void AutoRegistrationForm::OnPatientClosed()
{
    if (registrationGrid)
        registrationGrid->RemoveFromScene();
    registrationGrid.reset();
    selectedElement = 0;
    ListStructures({});
    volumeChoice.Clear();
    gridChoice.Clear();
    ClearResult();
}

// Clears the histogram, and the entropy in the form's title.
void AutoRegistrationForm::ClearResult()
{
    measuredVolume.reset();
    measuredGrid.reset();
    histogram->bins.clear();
    SetText("");
}

// --- Measuring

// Selects the structure, and measures how well it fits. The views don't show the measured structure, so this hides it,
// and also the one before, which the user may have shown again.
void AutoRegistrationForm::OnElementClicked(int elementId)
{
    const int formerElement = selectedElement;
    selectedElement = elementId;
    for (const int id : {formerElement, elementId})
        if (id > 0)   // 0 if none was selected before
            HideStructure(id);
    HighlightRow(elementId);
    ShowEntropy();
}

void AutoRegistrationForm::HighlightRow(int elementId)
{
    for (const auto& child : rows->GetChildren())
        if (const auto row = std::dynamic_pointer_cast<ListItemControl>(child))   // not a spacer
            row->SetHighlighted(row->value == String(elementId));
}

// Shows the histogram of the chosen volume's values at the structure's surface, and its entropy in the title. Both are
// cleared again as soon as the volume or the grid is removed from the scene.
void AutoRegistrationForm::ShowEntropy()
{
    const bool isStructureSelected = selectedElement > 0;
    if (!isStructureSelected)
        return;
    constexpr bool createIfMissing = true;
    const auto structure = ElementManager::GetElement(selectedElement, createIfMissing);
    const auto volume = volumeChoice.Get(), grid = gridChoice.Get();
    constexpr int binCount = 256;
    const auto bins = ElementMetric::CalculateSimilarity(structure, grid, volume, binCount, Histogram::DivideByLargest);
    if (!bins) {
        ClearResult();
        return;
    }
    SetText("Entropy: " + String(double(Histogram::Entropy(*bins).x)));
    histogram->bins = *bins;
    measuredVolume = volume;   // OnTexturesModified checks whether these two are still in the scene
    measuredGrid = grid;
}

// Adds the form that the button "Auto" opens. It measures how well a structure fits the scan.
void AddFitMeasure(FeatureTable& table)
{
    table.forms[ToolForm::AutoRegistration].make = [] {
        constexpr int top = 0, left = 0;
        const int initialSize = GuiHeight() / 2 + 80;   // the user can resize the form
        return MakeForm(AutoRegistrationFormInstance, "AutoRegistrationForm", top, left, initialSize, initialSize);
    };
}

}
