#include "diffusion/BrainMaskBuilder.h"

#include "diffusion/Smoothing.h"

#include <itkBinaryBallStructuringElement.h>
#include <itkBinaryDilateImageFilter.h>
#include <itkBinaryErodeImageFilter.h>
#include <itkBinomialBlurImageFilter.h>
#include <itkConnectedThresholdImageFilter.h>
#include <itkImageMomentsCalculator.h>

namespace osmara {
namespace {

constexpr unsigned char Inside = 255;
using Ball = itk::BinaryBallStructuringElement<unsigned char, 3>;

template <template <class, class, class> class Filter>
MaskImage::Pointer WithBall(const MaskImage& region, unsigned radius)
{
    Ball ball;
    ball.SetRadius(radius);
    ball.CreateStructuringElement();
    const auto filter = Filter<MaskImage, MaskImage, Ball>::New();
    filter->SetKernel(ball);
    filter->SetForegroundValue(Inside);
    return RunFilter(filter, region);
}

FloatImage::IndexType FindCentreOfGravity(const FloatImage& image)
{
    const auto moments = itk::ImageMomentsCalculator<FloatImage>::New();
    moments->SetImage(&image);
    moments->Compute();
    FloatImage::IndexType index;
    image.TransformPhysicalPointToIndex(FloatImage::PointType(moments->GetCenterOfGravity().GetDataPointer()), index);
    return index;
}

}

BrainMaskBuilder::BrainMaskBuilder(const FloatImage& b0, DiffusionProgress& progress)
{
    maximum = std::ranges::max(VoxelsOf(b0));
    progress.Step();
    seed = FindCentreOfGravity(b0);
    progress.Step();
    const FloatImage::Pointer smooth = SmoothKeepingEdges(b0, ToolkitThreadCount());
    progress.Step();
    const auto blur = itk::BinomialBlurImageFilter<FloatImage, FloatImage>::New();
    blur->SetRepetitions(2);
    blurred = RunFilter(blur, *smooth);
    progress.Step();
}

MaskImage::Pointer BrainMaskBuilder::ComputeMask(float lowerThreshold, DiffusionProgress& progress) const
{
    if (!blurred->GetBufferedRegion().IsInside(seed))
        return MakeImageLike<MaskImage>(*blurred);
    const auto growing = itk::ConnectedThresholdImageFilter<FloatImage, MaskImage>::New();
    growing->SetSeed(seed);
    growing->SetLower(lowerThreshold);
    growing->SetUpper(maximum);
    growing->SetReplaceValue(Inside);
    MaskImage::Pointer region = RunFilter(growing, *blurred);
    progress.Step();
    region = WithBall<itk::BinaryErodeImageFilter>(*region, 2);
    progress.Step();
    region = WithBall<itk::BinaryDilateImageFilter>(*region, 1);
    progress.Step();
    return region;
}

}
