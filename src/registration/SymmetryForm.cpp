#include "registration/SymmetryForm.h"

#include "document/Features.h"
#include "foundation/VectorText.h"
#include "gui/FormParts.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MakeForm.h"
#include "gui/layouts/Arrange.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/tasks/RunCatchingExceptions.h"
#include "gui/tasks/Workers.h"
#include "gui/widgets/CheckBox.h"
#include "registration/FormConstants.h"
#include "template/OpenScene.h"
#include "views/TextureViewerControl.h"
#include "volume/Histogram.h"
#include "volume/TextureTools.h"
#include "volume/VolumeTexture.h"
#include "volume/filters/GLSLSymmetryFinder.h"

#include <GL/glew.h>
#include <glm/gtc/constants.hpp>

#include <algorithm>

namespace osmara {

constexpr int PictureSize = 512;
constexpr bool KeepsSize = false;   // the preview takes the size of each picture

// One step of the search: a picture of the scan from one direction. Each step has a texture of its own, so that the
// last picture stays visible while the next one is computed.
struct SymmetryForm::Step {
    glm::vec2 angles;
    bool isStillWanted = true;   // only used on the main thread

    TextureName picture;
    bool hasSucceeded = false;
    glm::vec4 entropy{0};
    double total = 0;   // the sum of all values in the picture

    // Called on the OpenGL worker.
    void Run(const GLSLSymmetryFinder& finder, BasicVolumeTexture& scan)
    {
        const unsigned voxels = scan.volumeTexture.Texture();
        const glm::vec3 spacingMm(scan.spacingMm);
        picture = CreateTextureLike(voxels, GL_RGBA32F, {PictureSize, PictureSize, 1});
        if (!finder.Calculate(voxels, picture, angles, &spacingMm.x))
            return;
        constexpr int binCount = 16;
        Histogram::Bins bins;
        if (!Histogram::Compute(picture, bins, binCount, Histogram::DivideByLargest))
            return;
        entropy = Histogram::Entropy(bins);
        total = SumTexture(picture);
        hasSucceeded = true;
    }
};

SymmetryForm::SymmetryForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, HasCloseBox), values(MakeLabel("LabelValues", 400, "")),
      go(MakeControl<ToggleButton>("Go", 0, 0, "Go")),
      preview(MakeControl<TextureViewerControl>("SymmetryPreview", 0, 0, PictureSize, PictureSize, KeepsSize))
{
}

void SymmetryForm::Connect()
{
    Form::Connect();
    SetText("Symmetry Finder");
    Listen(PatientClosed, [this] { OnPatientClosed(); });
    Listen(TexturesModifiedSignal, [this] { OnTexturesModified(); });
    SetContent(Column({Row({values, go}), MakeControl<StretchFullLayout>(preview)}));
}

// Returns the best direction so far, with one or both angles increased. The more steps were made, the smaller the
// change.
glm::vec2 SymmetryForm::ChooseNextAngles()
{
    const float change = float(1.0 / search.iterations) * glm::two_pi<float>();
    std::uniform_real_distribution<float> chance(0, 1);
    const bool changesOnlyFirst = chance(random) > 0.4f;
    if (changesOnlyFirst)
        return search.bestAngles + glm::vec2(change, 0);
    const bool changesOnlySecond = chance(random) > 0.6f;
    return search.bestAngles + glm::vec2(changesOnlySecond ? 0 : change, change);
}

// Called in each frame. Starts the next step of the search as soon as the last one has finished.
void SymmetryForm::OnUpdate()
{
    const bool isSearching = go->GetState();
    if (!isSearching) {
        search = {};
        if (runningStep)
            runningStep->isStillWanted = false;
        return;
    }
    const auto set = GetVolumeSet();
    const auto scan = set ? set->GetTexture(0) : nullptr;
    if (!runningStep && scan && scan->IsUploaded())
        StartStep(scan);
}

// Computes the next picture on the OpenGL worker, which then passes it to OnStepDone.
void SymmetryForm::StartStep(const std::shared_ptr<BasicVolumeTexture>& scan)
{
    runningStep = std::make_shared<Step>();
    runningStep->angles = ChooseNextAngles();
    searchedScan = scan;
    const auto run = [self = SharedFromThisAs<SymmetryForm>(), step = runningStep, scan] {
        RunCatchingExceptions("SymmetryForm::Step", [&] {
            if (!self->symmetryFinder)
                self->symmetryFinder = std::make_shared<GLSLSymmetryFinder>();
            step->Run(*self->symmetryFinder, *scan);
        });
        PostToGuiThread("SymmetryForm::OnStepDone", [self, step] { self->OnStepDone(step); });
    };
    PostBackgroundOpenGLTask("SymmetryForm::Step", run);
}

// Remembers the direction with the lowest entropy.
void SymmetryForm::OnStepDone(const std::shared_ptr<Step>& step)
{
    runningStep = nullptr;
    if (!step->isStillWanted)
        return;
    if (!step->hasSucceeded) {   // as for colour volumes
        go->Uncheck(WithoutSignal);
        return;
    }
    if (step->entropy.x < search.bestEntropy.x) {
        search.bestEntropy = step->entropy;
        search.bestAngles = step->angles;
    }
    ShowStep(step);
    search.iterations = std::min(search.iterations * 1.01f, 1e30f);   // must not become infinite
}

void SymmetryForm::ShowStep(const std::shared_ptr<Step>& step)
{
    values->SetText("Iterations: " + String(double(search.iterations)) + "\nTheta,Pi: " +
                    VectorToText("(%x, %y)", glm::dvec2(step->angles)) + "\nTotal: " + String(step->total) +
                    "\nEntropy: " + VectorToText("(%x, %y, %z, %w)", glm::dvec4(search.bestEntropy)));

    const bool isFirstPicture = !shownStep;
    shownStep = step;   // keeps the texture alive
    preview->texture = unsigned(step->picture);
    preview->Inspect();   // reads the size of the picture
    Relayout();
    if (isFirstPicture)   // it has made the form larger
        BringIntoWindow();
}

// The search must start again if the first scan is another one now.
void SymmetryForm::OnTexturesModified()
{
    const auto set = GetVolumeSet();
    const auto scan = searchedScan.lock();
    const bool isStillFirst = scan && set && set->GetTexture(0) == scan;
    if (!isStillFirst)
        ResetSearch();
}

void SymmetryForm::OnPatientClosed()
{
    go->Uncheck(WithoutSignal);
    ResetSearch();
}

// Forgets all results, including that of a step that is still running.
void SymmetryForm::ResetSearch()
{
    search = {};
    if (runningStep)
        runningStep->isStillWanted = false;
    preview->texture = 0;
    shownStep = nullptr;
    values->SetText("");
}

void AddSymmetryFinder(FeatureTable& table)
{
    table.forms[ToolForm::Symmetry].make = [] {
        constexpr int left = 600, width = 400, height = 100;
        const int top = GuiHeight() / 2;
        return MakeForm(SymmetryFormInstance, "SymmetryForm", top, left, width, height);
    };
}

}
