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
    double total = 0;   // only displayed: the sum of all values in the picture

    // Called on the OpenGL worker. Makes a picture of the scan as it is seen from the direction `angles`, and computes
    // its entropy: the lower this is, the more symmetric the scan looks. If this fails, `hasSucceeded` stays false, and
    // OnStepDone ends the search.
    void Run(const GLSLSymmetryFinder& finder, BasicVolumeTexture& scan)
    {
        const unsigned voxels = scan.volumeTexture.Texture();
        picture = CreateTextureLike(voxels, GL_RGBA32F, {PictureSize, PictureSize, 1});
        if (!finder.Calculate(voxels, picture, angles, scan.spacingMm))
            return;
        constexpr int binCount = 16;   // the same in all steps, because their entropies are compared
        Histogram::Bins bins;
        if (!Histogram::Compute(picture, bins, binCount, Histogram::DivideByLargest))
            return;
        entropy = Histogram::Entropy(bins);
        total = SumTexture(picture);
        hasSucceeded = true;
    }
};

SymmetryForm::SymmetryForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, HasCloseBox), resultText(MakeLabel("LabelValues", 400, "")),
      goButton(MakeControl<ToggleButton>("Go", 0, 0, "Go")),
      preview(MakeControl<TextureViewerControl>("SymmetryPreview", 0, 0, PictureSize, PictureSize, KeepsSize))
{
}

// While "Go" is pressed, OnUpdate searches for the plane of symmetry of the first scan. The search ends with the
// patient, and starts again for another scan.
void SymmetryForm::Connect()
{
    Form::Connect();
    SetText("Symmetry Finder");
    Listen(PatientClosed, [this] { OnPatientClosed(); });
    Listen(TexturesModifiedSignal, [this] { OnTexturesModified(); });
    SetContent(Column({Row({resultText, goButton}), MakeControl<StretchFullLayout>(preview)}));
}

// Returns the next direction to try: the best one so far, with one or both angles increased at random. The increase is
// a full turn in the first step, and becomes smaller with each step. In 60 % of the steps, only the first angle is
// increased, in 16 % only the second, and in 24 % both.
glm::vec2 SymmetryForm::ChooseNextAngles()
{
    const float increase = float(1.0 / search.stepDivisor) * glm::two_pi<float>();
    std::uniform_real_distribution<float> zeroToOne(0, 1);
    const bool increasesOnlyFirst = zeroToOne(random) > 0.4f;
    if (increasesOnlyFirst)
        return search.bestAngles + glm::vec2(increase, 0);
    const bool increasesOnlySecond = zeroToOne(random) > 0.6f;
    return search.bestAngles + glm::vec2(increasesOnlySecond ? 0 : increase, increase);
}

// Called in each frame. While "Go" is pressed, starts the next step of the search as soon as the last one has finished.
void SymmetryForm::OnUpdate()
{
    const bool isSearching = goButton->GetState();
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

void SymmetryForm::StartStep(const std::shared_ptr<BasicVolumeTexture>& scan)
{
    runningStep = std::make_shared<Step>();
    runningStep->angles = ChooseNextAngles();
    searchedScan = scan;
    PostBackgroundOpenGLTask("SymmetryForm::Step", [self = SharedFromThisAs<SymmetryForm>(), step = runningStep, scan] {
        self->RunStep(step, *scan);
    });
}

// Runs on the OpenGL worker, and passes the result to the main thread.
void SymmetryForm::RunStep(const std::shared_ptr<Step>& step, BasicVolumeTexture& scan)
{
    RunCatchingExceptions("SymmetryForm::Step", [&] {
        if (!symmetryFinder)
            symmetryFinder = std::make_shared<GLSLSymmetryFinder>();
        step->Run(*symmetryFinder, scan);
    });
    PostToGuiThread("SymmetryForm::OnStepDone",
                    [self = SharedFromThisAs<SymmetryForm>(), step] { self->OnStepDone(step); });
}

// Called on the main thread when the worker has finished a step. Remembers the direction with the lowest entropy, and
// shows the step. OnUpdate then starts the next one.
void SymmetryForm::OnStepDone(const std::shared_ptr<Step>& step)
{
    runningStep = nullptr;
    if (!step->isStillWanted)
        return;
    if (!step->hasSucceeded) {   // as for colour volumes
        goButton->Uncheck(WithoutSignal);
        return;
    }
    // The red channel contains how asymmetric the scan is in depth, see GLSLSymmetryFinder.
    const bool isMoreSymmetric = step->entropy.x < search.bestEntropy.x;
    if (isMoreSymmetric) {
        search.bestEntropy = step->entropy;
        search.bestAngles = step->angles;
    }
    ShowStep(step);
    // The next step changes the angles by 1 % less than this one.
    constexpr float growth = 1.01f, limit = 1e30f;   // the divisor must not become infinite
    search.stepDivisor = std::min(search.stepDivisor * growth, limit);
}

// Shows the picture and the values of this step, but the lowest entropy of all steps so far. "Iterations" shows the
// step divisor, which grows with each step, not the number of steps.
void SymmetryForm::ShowStep(const std::shared_ptr<Step>& step)
{
    resultText->SetText("Iterations: " + String(double(search.stepDivisor)) + "\nTheta,Pi: " +
                        VectorToText("(%x, %y)", glm::dvec2(step->angles)) + "\nTotal: " + String(step->total) +
                        "\nEntropy: " + VectorToText("(%x, %y, %z, %w)", glm::dvec4(search.bestEntropy)));

    const bool isFirstPicture = !shownStep;
    shownStep = step;   // keeps the texture alive
    preview->texture = unsigned(step->picture);
    preview->ReadTextureInfo();   // reads the size of the picture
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
    goButton->Uncheck(WithoutSignal);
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
    resultText->SetText("");
}

void AddSymmetryFinder(FeatureTable& table)
{
    table.forms[ToolForm::Symmetry].make = [] {
        // Only the initial place: the user can move the form, and its content makes it higher.
        constexpr int left = 600, width = 400, height = 100;
        const int top = GuiHeight() / 2;
        return MakeForm(SymmetryFormInstance, "SymmetryForm", top, left, width, height);
    };
}

}
