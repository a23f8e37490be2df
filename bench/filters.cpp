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

using namespace osmara;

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

static bool FindEdgesAndTheirField(const FilterVolume& head)
{
    const FilterVolume one = head->CreateScratch("1"), other = head->CreateScratch("2");
    const FilterVolume field = head->CreateScratch("Gradients", GL_RGBA32F);
    return Diffusion::Diffuse(head, one, Diffusion::TukeyBiweight, 32, 0.15f, 0.025f) &&
           GLSLGradient::CreateGradientPrograms().Gradient(one, field) &&
           GLSLGradient::NonMaxSuppression(GLSLGradient::CreateNonMaxSuppressionProgram(), field, one) &&
           Histogram::Equalization(Histogram::CreateEqualizationProgram(), one, other) &&
           Thresholding::Hysteresis(Thresholding::CreateHysteresisProgram(), other, one, 128, 0.75f, 0.25f) &&
           GLSLGradient::GradientVectorFlow(GLSLGradient::CreateVectorFlowProgram(), one, field, 128, 0.05f);
}

int main()
{
    StartOffscreenGL();
    const FilterVolume head = LoadHead(), copy = head->CreateScratch("Copy");
    const CopyPrograms programs = CreateCopyPrograms();
    bool good = true;
    const double oneCopy = Seconds([&] { good &= CopyTexture(programs, head, copy); }, 10);

    const auto chain = [&] {
        good &= FindEdgesAndTheirField(head);
        DeleteReleasedGLObjects();
    };
    Report("from scan to edges and their field, in copies", Seconds(chain, 1) / oneCopy, 900);

    const GLSLSymmetryFinder finder;
    const unsigned volume = head->volumeTexture.Texture();
    const TextureName picture = CreateTextureLike(volume, GL_RGBA32F, {512, 512, 1});
    const glm::vec3 spacing(head->spacingMm);
    Report("one symmetry picture, in copies", Seconds([&] {
                                                  good &= finder.Calculate(volume, picture, {0.7f, 1.1f}, &spacing.x);
                                              }) / oneCopy,
           2);
    return !good;
}
