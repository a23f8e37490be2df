#include "views/VolumeSliceView.h"

#include "foundation/Log.h"
#include "gui/tasks/FrameRequest.h"
#include "gui/tasks/GuiTaskQueue.h"

#include <GL/glew.h>
#include <itkImage.h>
#include <itkRGBAPixel.h>

namespace osmara {

// --- VolumeSliceView

// Describes an image of any pixel type that consists of floats. Its buffer may contain only some of its slices. Null
// gives an empty volume.
template <class Pixel>
VolumeSliceView::Volume VolumeSliceView::ToVolume(const ImagePointer<Pixel>& image)
{
    static_assert(std::is_same_v<Pixel, float> || std::is_same_v<Pixel, itk::RGBAPixel<float>>);
    if (!image)
        return {};
    const auto size = image->GetLargestPossibleRegion().GetSize();
    const auto inMemory = image->GetBufferedRegion();
    const int64_t firstSlice = inMemory.GetIndex(2), sliceCount = int64_t(inMemory.GetSize(2));
    const auto keepImage = [image](void*) {};   // the image exists as long as this deleter, and so as `.image`
    return {.image = std::shared_ptr<void>(image.GetPointer(), keepImage),
            .values = reinterpret_cast<const float*>(image->GetBufferPointer()),
            .size = glm::ivec3(size[0], size[1], size[2]),
            .firstSlice = firstSlice,
            .endSlice = firstSlice + sliceCount,
            .channels = sizeof(Pixel) / sizeof(float),
            .pixelHeight = image->GetSpacing()[1] / image->GetSpacing()[0]};
}

// Returns false if the image is already shown. Otherwise it will be drawn in the next frame.
bool VolumeSliceView::ReplaceVolume(Volume newVolume, StartAt start)
{
    MutexLock guard(viewLock);
    if (newVolume.image == volume.image)
        return false;
    if (newVolume.image && start == StartAt::MiddleSlice)
        slice = newVolume.size.z / 2;
    std::swap(volume, newVolume);   // the previous one is destroyed after the lock is released
    isOutdated = true;
    return true;
}

// Any thread. The picture is drawn immediately on the main thread, otherwise in the next frame.
template <class Pixel>
void VolumeSliceView::ShowImage(const ImagePointer<Pixel>& image, StartAt start)
{
    const bool isNewImage = ReplaceVolume(ToVolume<Pixel>(image), start);
    if (!isNewImage)
        return;
    if (IsGuiThread())
        RenderToTexture();
    RequestFrame();
}

template <class Pixel>
VolumeSliceView::ImagePointer<Pixel> VolumeSliceView::ShownImage() const
{
    MutexLock guard(viewLock);
    return static_cast<itk::Image<Pixel, 3>*>(volume.image.get());
}

int64_t VolumeSliceView::GetSlice() const
{
    MutexLock guard(viewLock);
    return slice;
}

// Goes to the nearest slice that exists, or to slice 0 if there is no image. It is drawn in the next frame.
void VolumeSliceView::SetSlice(int64_t index)
{
    MutexLock guard(viewLock);
    const int64_t lastSlice = volume.size.z - 1;   // -1 without an image
    slice = std::max<int64_t>(std::min(index, lastSlice), 0);
    isOutdated = true;
}

// Whether the volume has the current slice, but its voxels are not in memory.
bool VolumeSliceView::LacksSlice() const
{
    MutexLock guard(viewLock);
    return volume.image && !volume.ContainsSlice(slice);
}

void VolumeSliceView::Clear()
{
    const ImagePointer<float> noImage;
    ShowImage(noImage);
    texture.Delete();
}

// Main thread. If the slice can't be shown, the previous picture stays.
void VolumeSliceView::RenderToTexture()
{
    Volume shownVolume;
    int64_t shownSlice = 0;
    {
        MutexLock guard(viewLock);
        shownVolume = volume;
        shownSlice = slice;
        isOutdated = false;
    }
    if (!shownVolume.values || !shownVolume.ContainsSlice(shownSlice))
        return;
    pixelHeight = shownVolume.pixelHeight;
    try {
        Upload({.values = shownVolume.ValuesOfSlice(shownSlice),
                .width = shownVolume.size.x,
                .height = shownVolume.size.y});
    } catch (const std::exception& error) {   // of an image filter
        Log(String("A slice cannot be shown: ") + error.what());
    }
    RequestFrame();
}

// Unlike ImageViewBase::OnUpdate, this doesn't try again in every frame if a slice could not be shown.
void VolumeSliceView::OnUpdate()
{
    const auto needsDrawing = [this] {
        MutexLock guard(viewLock);
        return isOutdated;
    };
    if (needsDrawing())
        RenderToTexture();
}

bool VolumeSliceView::CanHandle(const MouseEventArgs& event) const
{
    MutexLock guard(viewLock);
    return volume.image && !event.handled;
}

// Runs on the mouse input thread, so the picture is only drawn in the next frame.
void VolumeSliceView::RedrawAndNotify(ViewSignal& signal, MouseEventArgs& event)
{
    {
        MutexLock guard(viewLock);
        isOutdated = true;
    }
    signal(SharedFromThisAs<ImageViewBase>());
    event.handled = true;
}

// `direction` is 1 for the next slice and -1 for the previous one. With 0, as for a horizontal drag, the slice stays
// the same, as it does beyond the first and the last one. The listeners are notified in any case.
void VolumeSliceView::StepToNextSlice(int direction, MouseEventArgs& event)
{
    if (!CanHandle(event))
        return;
    SetSlice(GetSlice() + direction);
    RedrawAndNotify(ImageChanged, event);
}

// A drag upwards steps forwards, and one downwards steps back.
void VolumeSliceView::OnRightDrag(MouseEventArgs& event)
{
    int direction = 0;
    if (event.dy < 0)
        direction = 1;
    else if (event.dy > 0)
        direction = -1;
    StepToNextSlice(direction, event);
}

void VolumeSliceView::OnMouseWheel(MouseEventArgs& event)
{
    StepToNextSlice(event.wheel > 0 ? 1 : -1, event);
}

static void UploadGrey(GLTexture& texture, const void* pixels, const SliceValues& values, unsigned type)
{
    texture.Upload2D(pixels, values.width, values.height, type, GL_RED, GL_R8, GL_CLAMP_TO_EDGE);
    texture.SetSwizzle(GL_RED, GL_RED, GL_RED, GL_ONE);
}

ValueRange FindValueRange(const itk::Image<float, 3>& image)
{
    return FindValueRange({image.GetBufferPointer(), image.GetBufferedRegion().GetNumberOfPixels()});
}

// --- Colours

void RGBAVolumeView::SetImage(ImagePointer<itk::RGBAPixel<float>> image)
{
    ShowImage(image);
}

VolumeSliceView::ImagePointer<itk::RGBAPixel<float>> RGBAVolumeView::GetImage() const
{
    return ShownImage<itk::RGBAPixel<float>>();
}

void RGBAVolumeView::Upload(const SliceValues& values)
{
    texture.Upload2D(values.values, values.width, values.height, GL_FLOAT, GL_RGBA, GL_RGBA8, GL_CLAMP_TO_EDGE);
}

// --- Above a threshold

void ThresholdedVolumeView::SetImage(ImagePointer<float> image)
{
    ShowImage(image);
}

// `range` is the range of values in the image.
void ThresholdedVolumeView::SetImage(ImagePointer<float> image, const ValueRange& range)
{
    minimumValue = range.lowest;
    maximumValue = range.highest;   // the threshold is a fraction of this, so it must be set before the image
    ShowImage(image);
}

VolumeSliceView::ImagePointer<float> ThresholdedVolumeView::GetImage() const
{
    return ShownImage<float>();
}

void ThresholdedVolumeView::Upload(const SliceValues& values)
{
    const ValueRange valuesToKeep{.lowest = thresholdLevel * maximumValue, .highest = maximumValue};
    UploadGrey(texture, ThresholdSlice(values, valuesToKeep).data(), values, GL_FLOAT);
}

// A drag downwards raises the threshold.
void ThresholdedVolumeView::OnLeftDrag(MouseEventArgs& event)
{
    if (!CanHandle(event))
        return;
    constexpr double pixelsForWholeRange = 2000;
    const float change = float(event.dy / pixelsForWholeRange);
    thresholdLevel = std::clamp(thresholdLevel + change, 0.f, 1.f);
    RedrawAndNotify(DisplayChanged, event);
}

// --- Through a window

// Setting the same image again must not search all its voxels for the range.
void WindowedVolumeView::SetImage(ImagePointer<float> image)
{
    if (image != GetImage())
        SetImage(image, image ? FindValueRange(*image) : ValueRange());
}

// `range` is the range of values in the image. A new image is first shown through a window of this range, which must
// therefore be set before the picture is drawn. If it is the same image, the user's window stays.
void WindowedVolumeView::SetImage(ImagePointer<float> image, const ValueRange& range)
{
    const bool isNewImage = image && image != GetImage();
    if (isNewImage) {
        minimumValue = range.lowest;
        maximumValue = range.highest;
        window.Set(range);
    }
    ShowImage(image);
}

void WindowedVolumeView::SetSlices(ImagePointer<float> image)
{
    ShowImage(image, StartAt::SameSlice);
}

VolumeSliceView::ImagePointer<float> WindowedVolumeView::GetImage() const
{
    return ShownImage<float>();
}

void WindowedVolumeView::Upload(const SliceValues& values)
{
    UploadGrey(texture, ApplyValueWindow(values, window.Get()).data(), values, GL_UNSIGNED_BYTE);
}

// Moves the window of values, or changes its width.
void WindowedVolumeView::OnLeftDrag(MouseEventArgs& event)
{
    if (!CanHandle(event))
        return;
    const ValueRange valuesInImage{.lowest = minimumValue, .highest = maximumValue};
    window.Change([&](ValueRange& current) { current = DragValueWindow(current, valuesInImage, event.dx, event.dy); });
    RedrawAndNotify(DisplayChanged, event);
}

}
