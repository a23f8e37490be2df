#pragma once

#include "devices/capture/CaptureBase.h"
#include "devices/capture/VideoPicture.h"

namespace osmara {

class CaptureLibrary;

// A grabber that is driven by the library of CaptureInterface.h; one at a time. Failures are only logged. After
// Initialize any thread may control it.
class CaptureRGB : public CaptureBase {
public:
    CaptureRGB();
    ~CaptureRGB() override;

    bool Initialize();   // loads the library, starts on the last input with a signal, and reads the settings

    bool HasSignal() override { return picture.HasSignal(); }
    void Draw() override;
    void Update() override { picture.Update(); }
    void Grab() override {}   // frames come by themselves
    uint32_t Restart() override;
    uint32_t StopCapture();

    // Of the source, in pixels. While no input is open it stays as it was.
    glm::uvec2 GetCaptureSize() const;
    void SetCaptureSize(uint32_t width, uint32_t height);   // within its limits; a size that is refused stops capture
    void RefreshCaptureInfo();

    void SaveSettings();   // "OverlaySettings.xml": the overlay's place and the source's size

private:
    uint32_t SelectInput(uint32_t& width, uint32_t& height);
    uint32_t StartCapture(uint32_t index);
    void LoadSettings();

    static void OnFrameCaptured(uintptr_t, RGBHandle input, RGBFrameHeader* header, void* pixels, uintptr_t);
    static void OnNoSignal(uintptr_t, RGBHandle input, uintptr_t);
    static void OnInvalidSignal(uintptr_t, RGBHandle input, uint32_t horizontalClock, uint32_t verticalClock,
                                uintptr_t);

    // What the library's notifications use.
    std::unique_ptr<CaptureLibrary> library;
    VideoPicture picture;
    std::atomic<bool> usesOutputBuffers = false;
    struct {
        RGBFrameHeader header{};
        uint32_t colourMasks[3]{};   // the library may look behind a header for them
    } bitmap;

    // Guards all below and the controlling calls. The notifications never take it: the library may wait for them.
    mutable Mutex controlLock;
    RGBHandle instance = 0, input = 0;
    struct Side {
        uint32_t minimum = 0, value = 0, maximum = 0;
    } captureWidth, captureHeight;
    uint32_t frameRate = 0, captureState = 0;
};

}
