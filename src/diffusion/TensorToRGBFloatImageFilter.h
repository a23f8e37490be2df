#pragma once

#include <itkImageToImageFilter.h>

#include <algorithm>
#include <cmath>

namespace osmara {

// The colour of a tensor is its main direction (x red, y green, z blue) times its fractional anisotropy, and alpha is
// that anisotropy; all limited to 0..1. Works on the calling thread.
template <class TensorImageType, class ColourImageType>
class TensorToRGBFloatImageFilter : public itk::ImageToImageFilter<TensorImageType, ColourImageType> {
public:
    using Self = TensorToRGBFloatImageFilter;
    using Superclass = itk::ImageToImageFilter<TensorImageType, ColourImageType>;
    using Pointer = itk::SmartPointer<Self>;
    itkNewMacro(Self);
    itkTypeMacro(TensorToRGBFloatImageFilter, ImageToImageFilter);

protected:
    TensorToRGBFloatImageFilter() = default;

    void EnlargeOutputRequestedRegion(itk::DataObject* output) override
    {
        output->SetRequestedRegionToLargestPossibleRegion();
    }

    void GenerateData() override
    {
        this->AllocateOutputs();
        const auto* const tensors = this->GetInput()->GetBufferPointer();
        const size_t count = this->GetOutput()->GetBufferedRegion().GetNumberOfPixels();
        std::transform(tensors, tensors + count, this->GetOutput()->GetBufferPointer(), ColourOf);
    }

private:
    using Tensor = typename TensorImageType::PixelType;

    static typename ColourImageType::PixelType ColourOf(const Tensor& tensor)
    {
        typename Tensor::EigenValuesArrayType eigenvalues;
        typename Tensor::EigenVectorsMatrixType eigenvectors;   // in rows, in ascending order of the eigenvalues
        tensor.ComputeEigenAnalysis(eigenvalues, eigenvectors);
        const auto* const mainDirection = eigenvectors[2];
        const float anisotropy = static_cast<float>(tensor.GetFractionalAnisotropy());

        const auto scaledByAnisotropy = [&](double component) {
            return std::min(static_cast<float>(std::abs(component) * anisotropy), 1.0f);
        };
        typename ColourImageType::PixelType colour;
        colour.Set(scaledByAnisotropy(mainDirection[0]), scaledByAnisotropy(mainDirection[1]),
                   scaledByAnisotropy(mainDirection[2]), scaledByAnisotropy(1));
        return colour;
    }
};

}
