// Compares each filter on the sample head with a plain copy of the head on the graphics card.

#include "bench/Bench.h"
#include "gl/tests/host/OffscreenGL.h"
#include "volume/SeriesVolume.h"
#include "volume/TextureTools.h"
#include "volume/filters/CopyTexture.h"
#include "volume/filters/Diffusion.h"
#include "volume/filters/Equalization.h"
#include "volume/filters/GLSLGradient.h"
#include "volume/filters/GLSLSymmetryFinder.h"
#include "volume/filters/Thresholding.h"

#include <GL/glew.h>
#include <itkImageFileReader.h>
#include <itkNiftiImageIO.h>

#include <stdexcept>

using namespace osmara;

// Loads the sample head that the package mricron-data installs.
static FilterVolume LoadHead()
{
    const auto reader = itk::ImageFileReader<itk::Image<float, 3>>::New();
    reader->SetImageIO(itk::NiftiImageIO::New());
    reader->SetFileName("/usr/share/mricron/templates/ch2.nii.gz");
    reader->Update();
    const auto head = SeriesVolume::Create("Head");
    head->LoadFloatImage("Head", reader->GetOutput());
    head->Upload();
    return head;
}

// Runs each filter on the result of the one before: smooths the head, finds its edges, and computes a vector field that
// points to them. Two volumes take turns as source and target. Returns false if a filter fails.
static bool FindEdgesAndTheirField(const FilterVolume& head)
{
    const FilterVolume grey1 = head->CreateScratch("1"), grey2 = head->CreateScratch("2");
    const FilterVolume field = head->CreateScratch("Gradients", GL_RGBA32F);

    constexpr int smoothingSteps = 32, edgeGrowingSteps = 128, fieldSpreadingSteps = 128;
    constexpr float smoothingStepSize = 0.15f, smoothingKappa = 0.025f;   // greater differences count as edges
    constexpr float certainEdge = 0.75f, possibleEdge = 0.25f;            // of values that are spread over 0..1
    constexpr float fieldSpread = 0.05f;
    return Diffusion::Diffuse(head, grey1, Diffusion::TukeyBiweight, smoothingSteps, smoothingStepSize,
                              smoothingKappa) &&
           GLSLGradient::CreateGradientPrograms().Gradient(grey1, field) &&
           GLSLGradient::NonMaxSuppression(GLSLGradient::CreateNonMaxSuppressionProgram(), field, grey1) &&
           Histogram::Equalization(Histogram::CreateEqualizationProgram(), grey1, grey2) &&
           Thresholding::Hysteresis(Thresholding::CreateHysteresisProgram(), grey2, grey1, edgeGrowingSteps,
                                    certainEdge, possibleEdge) &&
           GLSLGradient::GradientVectorFlow(GLSLGradient::CreateVectorFlowProgram(), grey1, field, fieldSpreadingSteps,
                                            fieldSpread);
}

// Measures a filter, which returns false if it fails. The benchmark then ends, because its figure would be too good.
template <class Filter>
static double SecondsForFilter(const Filter& filter, int runs)
{
    bool hasWorked = true;
    const double seconds = Seconds([&] { hasWorked &= filter(); }, runs);
    return hasWorked ? seconds : throw std::runtime_error("a filter failed");
}

static double SecondsToCopy(const FilterVolume& head)
{
    const FilterVolume copy = head->CreateScratch("Copy");
    const CopyPrograms programs = CreateCopyPrograms();
    return SecondsForFilter([&] { return CopyTexture(programs, head, copy); }, 10);
}

static double SecondsForEdges(const FilterVolume& head)
{
    const auto findEdges = [&] {
        const bool hasWorked = FindEdgesAndTheirField(head);
        DeleteReleasedGLObjects();   // as in each frame of the program
        return hasWorked;
    };
    return SecondsForFilter(findEdges, 1);
}

// Returns the time for one of the pictures in which the plane between the halves of the brain is searched for.
static double SecondsForSymmetryPicture(const FilterVolume& head)
{
    const GLSLSymmetryFinder finder;
    const unsigned volume = head->volumeTexture.Texture();
    const TextureName picture = CreateTextureLike(volume, GL_RGBA32F, {512, 512, 1});
    const glm::vec2 viewingAngles(0.7f, 1.1f);
    return SecondsForFilter([&] { return finder.Calculate(volume, picture, viewingAngles, head->spacingMm); }, 5);
}

int main()
{
    StartOffscreenGL();
    const FilterVolume head = LoadHead();
    const double oneCopy = SecondsToCopy(head);
    Report("from scan to edges and their field, in copies", SecondsForEdges(head) / oneCopy, 900);
    Report("one symmetry picture, in copies", SecondsForSymmetryPicture(head) / oneCopy, 2);
}
