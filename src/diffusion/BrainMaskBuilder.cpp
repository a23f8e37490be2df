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

// Shrinks or grows the region by a ball, depending on the filter. The radius is in voxels.
template <template <class, class, class> class Filter>
MaskImage::Pointer FilterWithBall(const MaskImage& region, unsigned radius)
{
    Ball ball;
    ball.SetRadius(radius);
    ball.CreateStructuringElement();
    const auto filter = Filter<MaskImage, MaskImage, Ball>::New();
    filter->SetKernel(ball);
    filter->SetForegroundValue(Inside);
    return RunFilter(filter, region);
}

// Returns the index of the voxel at the mean position of all voxels, weighted by their values. With negative values, it
// may be outside the image.
FloatImage::IndexType FindCentreOfGravity(const FloatImage& image)
{
    const auto moments = itk::ImageMomentsCalculator<FloatImage>::New();
    moments->SetImage(&image);
    moments->Compute();
    const FloatImage::PointType centreMm(moments->GetCenterOfGravity().GetDataPointer());
    FloatImage::IndexType centreVoxel;
    image.TransformPhysicalPointToIndex(centreMm, centreVoxel);
    return centreVoxel;
}

}

// Calculates what all masks have in common. Each call of Step moves the progress bar. There are 4 here and 3 in
// ComputeMask, and `Steps` must be their sum.
BrainMaskBuilder::BrainMaskBuilder(const FloatImage& b0, DiffusionProgress& progress)
{
    maximum = std::ranges::max(VoxelsOf(b0));
    progress.Step();
    seed = FindCentreOfGravity(b0);
    progress.Step();
    const FloatImage::Pointer smooth = SmoothKeepingEdges(b0, ToolkitThreadCount());
    progress.Step();
    constexpr unsigned repetitions = 2;
    const auto blur = itk::BinomialBlurImageFilter<FloatImage, FloatImage>::New();
    blur->SetRepetitions(repetitions);
    blurred = RunFilter(blur, *smooth);
    progress.Step();
}

// The region grows from the centre of gravity (`seed`), over all connected voxels that are bright enough.
MaskImage::Pointer BrainMaskBuilder::ComputeMask(float lowerThreshold, DiffusionProgress& progress) const
{
    if (!blurred->GetBufferedRegion().IsInside(seed))
        return MakeImageLike<MaskImage>(*blurred);   // an empty mask
    const auto growing = itk::ConnectedThresholdImageFilter<FloatImage, MaskImage>::New();
    growing->SetSeed(seed);
    growing->SetLower(lowerThreshold);
    growing->SetUpper(maximum);
    growing->SetReplaceValue(Inside);
    MaskImage::Pointer region = RunFilter(growing, *blurred);
    progress.Step();

    // The erosion removes parts that are thinner than its ball, and the dilation doesn't bring them back.
    constexpr unsigned erosionRadius = 2, dilationRadius = 1;
    region = FilterWithBall<itk::BinaryErodeImageFilter>(*region, erosionRadius);
    progress.Step();
    region = FilterWithBall<itk::BinaryDilateImageFilter>(*region, dilationRadius);
    progress.Step();
    return region;
}

}
