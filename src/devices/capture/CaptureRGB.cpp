#include "devices/capture/CaptureRGB.h"

#include "devices/capture/CaptureLibrary.h"
#include "foundation/Log.h"

namespace osmara {

namespace {

constexpr uint32_t PixelFormat = 5;
constexpr uint32_t OtherPixelFormat = 0xffffffff;   // StartCapture's error code if the input keeps another format

// The object that handles the library's callbacks. CaptureDevice can't be used for this: callbacks begin before it is
// set, and may still come while the object is being destroyed.
std::atomic<CaptureRGB*> Receiver = nullptr;

}

// Returns null if there is no frame grabber, or if it can't be started.
std::shared_ptr<CaptureBase> StartCaptureDevice()
{
    const auto device = std::make_shared<CaptureRGB>();
    const bool isStarted = device->Initialize();
    return isStarted ? device : nullptr;
}

// --- Start and stop

CaptureRGB::CaptureRGB() = default;

// Callbacks may still come during the first calls. They use this object and the library, so these stay until the end.
CaptureRGB::~CaptureRGB()
{
    if (!library)
        return;
    StopCapture();
    if (instance)
        library->RGBFree(instance);
    Receiver = nullptr;
    library.reset();
}

// Loads the library, and starts the capture. Returns false if one of them fails; the reason is then in the log.
bool CaptureRGB::Initialize()
{
    MutexLock guard(controlLock);
    kind = RGB;
    library = CaptureLibrary::Load();
    if (!library) {
        Log("Unable to dynamically load RGB DLL");
        return false;
    }
    if (library->RGBLoad(&instance) != 0) {
        instance = 0;
        Log("Unable to load RGB DLL");
        return false;
    }

    uint32_t width = 0, height = 0;
    const uint32_t index = SelectInput(width, height);
    bitmap.header = {.size = sizeof(RGBFrameHeader),
                     .width = int32_t(width),
                     .height = int32_t(-height),   // negative, as in a BMP file whose top row comes first
                     .planes = 1,
                     .bitsPerPixel = 24,
                     .compression = 0,
                     .imageSize = width * height * 3,
                     .pixelsPerMetreX = 3000,
                     .pixelsPerMetreY = 3000,
                     .coloursUsed = 0,
                     .coloursImportant = 0};

    Receiver = this;   // before the start, because frames may arrive at once
    if (StartCapture(index) != 0) {
        Log("Start Capture failed, after proper initialization");
        return false;
    }
    LoadSettings();
    return true;
}

// Returns the index of the last input with a signal, or 0 if there is none. `width` and `height` become the size of the
// last input of all.
uint32_t CaptureRGB::SelectInput(uint32_t& width, uint32_t& height)
{
    constexpr uint32_t firstInput = 0;
    uint32_t count = 0;
    if (library->RGBGetNumberOfInputs(&count) != 0 || count == 0) {
        Log("Capture RGB, No Valid Inputs");
        return firstInput;
    }

    uint32_t chosen = firstInput;
    for (uint32_t index = 0; index < count; ++index) {
        uint32_t signalType = 0, refreshRate = 0;
        if (library->RGBGetInputSignalType(index, &signalType, &width, &height, &refreshRate) != 0) {
            Log(String::Format("Unable to get Input Signal Types: %u iteration %u", count, index));
            return firstInput;
        }
        const bool hasSignal = signalType != 0 && signalType != 6;   // see CaptureInterface.h
        if (hasSignal)
            chosen = index;
    }
    return chosen;
}

// Registers the callbacks, and chooses the format of the frames. Returns the first error, or 0.
uint32_t CaptureRGB::ConfigureInput()
{
    constexpr uint32_t droppedFrames = 0, isOff = 0;
    constexpr uintptr_t noUserData = 0;   // the callbacks find this object in `Receiver`
    uint32_t error = library->RGBSetFrameDropping(input, droppedFrames);
    if (error == 0)
        error = library->RGBSetFrameCapturedFn(input, OnFrameCaptured, noUserData);
    if (error == 0)
        error = library->RGBSetNoSignalFn(input, OnNoSignal, noUserData);
    if (error == 0)
        error = library->RGBSetInvalidSignalFn(input, OnInvalidSignal, noUserData);

    uint32_t format = 0;
    if (error == 0)
        error = library->RGBSetPixelFormat(input, PixelFormat);
    if (error == 0)
        error = library->RGBGetPixelFormat(input, &format);
    if (error == 0 && format != PixelFormat)
        error = OtherPixelFormat;

    if (error == 0)
        error = library->RGBSetDownScaling(input, isOff);
    if (error == 0)
        error = library->RGBEnableCropping(input, isOff);
    return error;
}

// Opens the input with this index, and has the library deliver its frames. Returns 0 or an error code. After an error,
// the input may be open: StopCapture closes it.
uint32_t CaptureRGB::StartCapture(uint32_t index)
{
    picture.Open();
    RGBHandle opened = 0;
    if (const uint32_t error = library->RGBOpenInput(index, &opened))
        return error;
    input = opened;
    if (const uint32_t error = ConfigureInput())
        return error;
    RefreshCaptureInfo();
    usesOutputBuffers = true;   // must be set before the first frame arrives
    return library->RGBStartCapture(input);
}

// Writes a line to the log if there was an error. Returns the error.
static uint32_t LogIfFailed(const char* message, uint32_t error)
{
    if (error != 0)
        Log(message + String::Format("%u", error));
    return error;
}

// Closes the input, even if the library can't stop the capture. Returns 0 or the error from closing it.
uint32_t CaptureRGB::StopCapture()
{
    MutexLock guard(controlLock);
    if (!input)
        return 0;
    picture.Close();
    constexpr uint32_t isOff = 0;
    if (LogIfFailed("RGB StopCapture Error 1 : ", library->RGBUseOutputBuffers(input, isOff)) == 0)
        usesOutputBuffers = false;
    LogIfFailed("RGB StopCapture Error 2 : ", library->RGBStopCapture(input));
    const RGBHandle closedInput = std::exchange(input, 0);
    return LogIfFailed("RGB StopCapture Error 3: ", library->RGBCloseInput(closedInput));
}

// Selects the input again, because another one may have a signal by now. Returns 0 or an error code.
uint32_t CaptureRGB::Restart()
{
    MutexLock guard(controlLock);
    StopCapture();
    uint32_t unusedWidth = 0, unusedHeight = 0;
    return StartCapture(SelectInput(unusedWidth, unusedHeight));
}

// --- The source's size

glm::uvec2 CaptureRGB::GetCaptureSize() const
{
    MutexLock guard(controlLock);
    return {captureWidth.value, captureHeight.value};
}

// Reads the size of the source from the library, with its limits. Without an open input, the last values stay.
void CaptureRGB::RefreshCaptureInfo()
{
    MutexLock guard(controlLock);
    if (!input)
        return;
    library->RGBGetCaptureWidthMaximum(input, &captureWidth.maximum);
    library->RGBGetCaptureWidthMinimum(input, &captureWidth.minimum);
    library->RGBGetCaptureWidth(input, &captureWidth.value);
    library->RGBGetCaptureHeightMaximum(input, &captureHeight.maximum);
    library->RGBGetCaptureHeightMinimum(input, &captureHeight.minimum);
    library->RGBGetCaptureHeight(input, &captureHeight.value);
    library->RGBGetFrameRate(input, &frameRate);
    library->RGBGetCaptureState(input, &captureState);
}

// Sets the size of the source, limited to the possible range. A width that the library calls impossible is ignored. If
// the library refuses a width or height that should be possible, the capture stops.
void CaptureRGB::SetCaptureSize(uint32_t width, uint32_t height)
{
    MutexLock guard(controlLock);
    if (!input)
        return;
    // Unlike std::clamp, this also works if the range is unknown or invalid.
    const auto limit = [](uint32_t value, const Side& side) {
        return value <= side.minimum ? side.minimum : std::min(value, side.maximum);
    };
    const uint32_t possibleWidth = limit(width, captureWidth), possibleHeight = limit(height, captureHeight);

    const bool acceptsWidth = library->RGBTestCaptureWidth(input, possibleWidth) == 0;
    const bool isWidthRefused = acceptsWidth && library->RGBSetCaptureWidth(input, possibleWidth) != 0;
    if (isWidthRefused || library->RGBSetCaptureHeight(input, possibleHeight) != 0)
        StopCapture();
    RefreshCaptureInfo();
}

// --- Frames

void CaptureRGB::Draw()
{
    if (picture.Draw(overlay.Get()))
        ++framesDrawn;
}

// The library calls this on any thread, for each frame.
void CaptureRGB::OnFrameCaptured(uintptr_t, RGBHandle input, RGBFrameHeader* header, void* pixels, uintptr_t)
{
    CaptureRGB* const device = Receiver;
    if (!device || !device->picture.IsOpen())
        return;
    const bool isUsed = device->picture.AddFrame(header, pixels);
    // Returns the buffer to the library. The picture has copied it.
    if (device->usesOutputBuffers && pixels)
        device->library->RGBChainOutputBuffer(input, &device->bitmap.header, pixels);
    if (isUsed)
        ++device->framesGrabbed;
}

// The library calls this on any thread. RGBNoSignal is its own handling of a lost signal.
void CaptureRGB::OnNoSignal(uintptr_t, RGBHandle input, uintptr_t)
{
    if (CaptureRGB* const device = Receiver) {
        device->picture.LoseSignal();
        device->library->RGBNoSignal(input);
    }
}

// Like OnNoSignal, for a signal that the grabber can't show.
void CaptureRGB::OnInvalidSignal(uintptr_t, RGBHandle input, uint32_t horizontalClock, uint32_t verticalClock,
                                 uintptr_t)
{
    if (CaptureRGB* const device = Receiver) {
        device->picture.LoseSignal();
        device->library->RGBInvalidSignal(input, horizontalClock, verticalClock);
    }
}

}
