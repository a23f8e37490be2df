#pragma once

#include "foundation/Guarded.h"
#include "views/ImageViewBase.h"
#include "views/SlicePictures.h"

#include <glm/vec3.hpp>

namespace itk {
template <class Component>
class RGBAPixel;
template <class Pixel, unsigned int Dimension>
class Image;
template <class Object>
class SmartPointer;
}

namespace osmara {

// One slice of a volume, with its rows as they are stored. The wheel and a right drag go through the slices.
//
// A new image begins at its middle slice; the same one again changes nothing. It is only read, so other threads may
// read it too. On the main thread SetImage renders at once; all other changes show with the next frame. Its buffered
// region may hold some of the slices only: at the others the former picture stays.
class VolumeSliceView : public ImageViewBase {
public:
    using ImageViewBase::ImageViewBase;

    template <class Pixel>
    using ImagePointer = itk::SmartPointer<itk::Image<Pixel, 3>>;

    int64_t GetSlice() const;
    void SetSlice(int64_t index);   // the nearest one that there is
    bool LacksSlice() const;        // its voxels are not among those that the image holds
    void Clear();                   // drops the image and its picture, which a null image would leave; main thread

    void RenderToTexture() final;
    void OnUpdate() override;
    void OnRightDrag(MouseEventArgs& event) override;
    void OnMouseWheel(MouseEventArgs& event) override;

protected:
    enum class StartAt { MiddleSlice, SameSlice };
    template <class Pixel>
    void ShowImage(const ImagePointer<Pixel>& image, StartAt start = StartAt::MiddleSlice);
    template <class Pixel>
    ImagePointer<Pixel> ShownImage() const;

    virtual void Upload(const SliceValues& values) = 0;
    bool Takes(const MouseEventArgs& event) const;
    void Changed(ViewSignal& signal, MouseEventArgs& event);

private:
    void Step(int direction, MouseEventArgs& event);

    struct Volume {
        std::shared_ptr<void> image;   // keeps the values
        const float* values = nullptr;
        glm::ivec3 size{0};
        int64_t firstSlice = 0, endSlice = 0;   // of those that the values belong to
        int channels = 1;
        double pixelHeight = 1;

        bool Holds(int64_t index) const { return index >= firstSlice && index < endSlice; }
    };
    mutable Mutex viewLock;   // guards the next two
    Volume volume;
    int64_t slice = 0;
    std::atomic<bool> isOutdated = false;
};

// Colours from 0 to 1, as they are.
class RGBAVolumeView : public VolumeSliceView {
public:
    using VolumeSliceView::VolumeSliceView;

    void SetImage(ImagePointer<itk::RGBAPixel<float>> image);
    ImagePointer<itk::RGBAPixel<float>> GetImage() const;

private:
    void Upload(const SliceValues& values) override;
};

// Values from 0 to 1, smoothed, and black below a level that a left drag changes. Set maximumValue before the image.
class ThresholdedVolumeView : public VolumeSliceView {
public:
    using VolumeSliceView::VolumeSliceView;

    void SetImage(ImagePointer<float> image);
    void SetImage(ImagePointer<float> image, const ValueRange& range);
    ImagePointer<float> GetImage() const;

    Relaxed<float> thresholdLevel{0};   // a share of the largest value

    void OnLeftDrag(MouseEventArgs& event) override;

private:
    void Upload(const SliceValues& values) override;
};

// Any values through a window, at first their whole range. A left drag moves it, and sideways makes it wider.
class WindowedVolumeView : public VolumeSliceView {
public:
    using VolumeSliceView::VolumeSliceView;

    void SetImage(ImagePointer<float> image);   // looks through all voxels
    void SetImage(ImagePointer<float> image, const ValueRange& range);
    void SetSlices(ImagePointer<float> image);   // others of the same volume: what is shown stays as it is
    ImagePointer<float> GetImage() const;

    ValueRange GetWindow() const { return window.Get(); }

    void OnLeftDrag(MouseEventArgs& event) override;

private:
    void Upload(const SliceValues& values) override;

    Guarded<ValueRange> window;
};

// Of the finite values; from 0 to 0 without any. It takes long: for the thread that loads the image.
ValueRange FindValueRange(const itk::Image<float, 3>& image);

}
