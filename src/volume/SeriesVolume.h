#pragma once

#include "volume/BasicVolumeTexture.h"

namespace itk {
template <unsigned int Dimension>
class ImageBase;
template <class Pixel, unsigned int Dimension>
class Image;
template <class Object>
class SmartPointer;
}

namespace osmara {

// A volume made of a scanner's images. A loader takes voxels, value range and place from the image; it returns false,
// and changes nothing, for an empty one. It does not upload: the scene does, when the volume joins.
class SeriesVolume : public BasicVolumeTexture {
public:
    template <class Pixel>
    using ImagePointer = itk::SmartPointer<itk::Image<Pixel, 3>>;

    String shownOfEachPlace;   // for the user, where several images lie at each: which of them

    using BasicVolumeTexture::BasicVolumeTexture;
    static std::shared_ptr<SeriesVolume> Create(const String& name) { return std::make_shared<SeriesVolume>(name); }
    static std::shared_ptr<SeriesVolume> CreateFromVtkImage(const String& name, vtkSmartPointer<vtkImageData> image);

    // Values outside 0..1, or that fill less than half of it, are stretched to it.
    bool LoadFloatImage(const String& newName, ImagePointer<float> image);
    bool LoadUShortImage(const String& newName, ImagePointer<unsigned short> image);
    bool LoadShortImage(const String& newName, ImagePointer<short> image);
    bool LoadUCharImage(const String& newName, ImagePointer<unsigned char> image);
    // Keeps the place that the volume has: such an image tells none.
    bool LoadVtkImage(const String& newName, vtkSmartPointer<vtkImageData> image, bool normalise);

protected:
    void SetGeometryFromImage(const itk::ImageBase<3>& image);   // spacing, dimensions, direction and origin

private:
    template <class Pixel>
    bool LoadIntegerImage(const String& newName, const ImagePointer<Pixel>& image);
    // Of real numbers, with bins, threshold and window to match. True when they are used as they are, since they fill
    // the range from 0 to 1 well enough; 0 and 1 then stand for themselves.
    bool SetValueRange(float lowest, float highest);
    void FinishLoading(const String& newName);
};

}
