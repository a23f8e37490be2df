#include "volume/RGBVolume.h"

#include "gl/textures/TextureFormats.h"

#include <GL/glew.h>
#include <itkImage.h>
#include <itkRGBAPixel.h>
#include <itkRGBPixel.h>

namespace osmara {

// Returns the components of all pixels, one pixel after the other, divided by `white`.
template <class Pixel>
static std::vector<float> ReadComponents(itk::Image<Pixel, 3>& image, float white)
{
    constexpr size_t componentsPerPixel = Pixel::Length;
    const Pixel* const pixels = image.GetBufferPointer();
    std::vector<float> components(image.GetBufferedRegion().GetNumberOfPixels() * componentsPerPixel);
    for (size_t i = 0; i < components.size(); ++i)
        components[i] = pixels[i / componentsPerPixel][i % componentsPerPixel] / white;
    return components;
}

// Makes a voxel of each pixel, with components from 0 to 1. Returns false for a null image.
template <class Pixel>
bool RGBVolume::LoadColours(const String& newName, const ImagePointer<Pixel>& image, unsigned newInternalFormat)
{
    if (!image)
        return false;
    constexpr bool hasBytes = sizeof(typename Pixel::ComponentType) == 1;
    constexpr float white = hasBytes ? 255 : 1;
    voxels = ReadComponents(*image, white);
    minimum = 0;
    maximum = white;
    histogramBins = hasBytes ? 256 : 255;
    constexpr float hideAll = 1, hideNearlyBlack = 0.01f;   // the user can change the threshold
    threshold = hasBytes ? hideAll : hideNearlyBlack;
    SetWindow(0, 1);
    UseColorShader();
    SetGeometryFromImage(*image);
    FinishLoading(newName, ChannelCountToFormat(Pixel::Length), newInternalFormat);
    return true;
}

bool RGBVolume::LoadRGBAFloatImage(const String& newName, ImagePointer<itk::RGBAPixel<float>> image)
{
    return LoadColours(newName, image, GL_RGBA32F);
}

bool RGBVolume::LoadRGBAUCharImage(const String& newName, ImagePointer<itk::RGBAPixel<unsigned char>> image)
{
    return LoadColours(newName, image, GL_RGBA32F);
}

bool RGBVolume::LoadRGBFloatImage(const String& newName, ImagePointer<itk::RGBPixel<float>> image)
{
    return LoadColours(newName, image, GL_RGB16F);
}

bool RGBVolume::LoadRGBUCharImage(const String& newName, ImagePointer<itk::RGBPixel<unsigned char>> image)
{
    return LoadColours(newName, image, GL_RGB8);
}

void RGBVolume::DrawToolsPlain(const glm::dmat4& viewFromVolume)
{
    SetWindow(0, 1);
    SeriesVolume::DrawToolsPlain(viewFromVolume);
}

}
