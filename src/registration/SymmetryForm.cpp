#include "registration/SymmetryForm.h"

#include "document/Features.h"
#include "foundation/VectorText.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MakeForm.h"
#include "gui/layouts/Arrange.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/tasks/RunCatchingExceptions.h"
#include "gui/tasks/Workers.h"
#include "gui/widgets/CheckBox.h"
#include "gui/widgets/Label.h"
#include "template/OpenScene.h"
#include "views/TextureViewerControl.h"
#include "volume/Histogram.h"
#include "volume/TextureTools.h"
#include "volume/VolumeTexture.h"
#include "volume/filters/GLSLSymmetryFinder.h"

#include <GL/glew.h>
#include <glm/gtc/constants.hpp>

#include <algorithm>
#include <utility>

namespace osmara {

constexpr int PictureSize = 512;

// One step of the search: a picture of the scan from one direction. Each step has a texture of its own, so that the
// last picture stays visible while the next one is computed.
struct SymmetryForm::Step {
    glm::vec2 angles;
    bool isWanted = true;   // only used on the main thread

    TextureName picture;
    bool isDone = false;
    glm::vec4 entropy{0};
    double total = 0;

    void Run(const GLSLSymmetryFinder& finder, BasicVolumeTexture& scan)
    {
        const unsigned voxels = scan.volumeTexture.Texture();
        const glm::vec3 spacingMm(scan.spacingMm);
        picture = CreateTextureLike(voxels, GL_RGBA32F, {PictureSize, PictureSize, 1});
        Histogram::Bins bins;
        if (!finder.Calculate(voxels, picture, angles, &spacingMm.x) ||
            !Histogram::Compute(picture, bins, 16, Histogram::DivideByLargest))
            return;
        entropy = Histogram::Entropy(bins);
        total = SumTexture(picture);
        isDone = true;
    }
};

SymmetryForm::SymmetryForm(String name, int top, int left, int width, int height)
    : Form(std::move(name), top, left, width, height, true),
      values(MakeControl<Label>("LabelValues", 0, 0, 400, "", Label::Left)),
      go(MakeControl<ToggleButton>("Go", 0, 0, "Go")),
      preview(MakeControl<TextureViewerControl>("SymmetryPreview", 0, 0, PictureSize, PictureSize, false))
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

glm::vec2 SymmetryForm::ChooseCandidate()
{
    const float step = float(1.0 / search.iterations) * glm::two_pi<float>();
    std::uniform_real_distribution<float> chance(0, 1);
    if (chance(random) > 0.4f)
        return search.bestAngles + glm::vec2(step, 0);
    return search.bestAngles + glm::vec2(chance(random) > 0.6f ? 0 : step, step);
}

void SymmetryForm::OnUpdate()
{
    if (!go->GetState()) {
        search = {};
        if (running)
            running->isWanted = false;
        return;
    }
    const auto set = GetVolumeSet();
    const auto scan = set ? set->GetTexture(0) : nullptr;
    if (running || !scan || !scan->IsUploaded())
        return;
    running = std::make_shared<Step>();
    running->angles = ChooseCandidate();
    searched = scan;
    PostBackgroundOpenGLTask("SymmetryForm::Step", [self = SharedFromThisAs<SymmetryForm>(), step = running, scan] {
        RunCatchingExceptions("SymmetryForm::Step", [&] {
            if (!self->symmetryFinder)
                self->symmetryFinder = std::make_shared<GLSLSymmetryFinder>();
            step->Run(*self->symmetryFinder, *scan);
        });
        PostToGuiThread("SymmetryForm::OnStepDone", [self, step] { self->OnStepDone(step); });
    });
}

void SymmetryForm::OnStepDone(const std::shared_ptr<Step>& step)
{
    running = nullptr;
    if (!step->isWanted)
        return;
    if (!step->isDone) {   // the step failed, as it does for colour volumes
        go->Uncheck(false);
        return;
    }
    if (search.bestEntropy.x > step->entropy.x) {
        search.bestEntropy = step->entropy;
        search.bestAngles = step->angles;
    }
    values->SetText("Iterations: " + String(double(search.iterations)) + "\nTheta,Pi: " +
                    VectorToText("(%x, %y)", glm::dvec2(step->angles)) + "\nTotal: " + String(step->total) +
                    "\nEntropy: " + VectorToText("(%x, %y, %z, %w)", glm::dvec4(search.bestEntropy)));
    search.iterations = std::min(search.iterations * 1.01f, 1e30f);

    const bool isFirst = !std::exchange(shown, step);
    preview->texture = unsigned(step->picture);
    preview->Inspect();
    Relayout();
    if (isFirst)   // the first picture has made the form larger
        BringIntoWindow();
}

// The search must start again if the first scan is another one now.
void SymmetryForm::OnTexturesModified()
{
    const auto set = GetVolumeSet();
    if (const auto scan = searched.lock(); !scan || !set || set->GetTexture(0) != scan)
        ResetSearch();
}

void SymmetryForm::OnPatientClosed()
{
    go->Uncheck(false);
    ResetSearch();
}

void SymmetryForm::ResetSearch()
{
    search = {};
    if (running)
        running->isWanted = false;
    preview->texture = 0;
    shown = nullptr;
    values->SetText("");
}

void AddSymmetryFinder(FeatureTable& table)
{
    table.forms[ToolForm::Symmetry].make = [] {
        return MakeForm(SymmetryFormInstance, "SymmetryForm", GuiHeight() / 2, 600, 400, 100);
    };
}

}
