#include "devices/capture/CaptureRGB.h"

#include "devices/capture/CaptureLibrary.h"
#include "foundation/Log.h"

namespace osmara {

namespace {

constexpr uint32_t PixelFormat = 5;                 // the library's number for the format in CaptureInterface.h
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

// The library's callbacks may come until RGBFree returns. They find this object in `Receiver`, and use `library`, so
// both are only reset afterwards.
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

// Returns false if there is no frame grabber. The destructor releases what was loaded.
bool CaptureRGB::LoadLibrary()
{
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
    return true;
}

// Returns the description of a frame that the library gets with each empty buffer, in the form of a BMP file's header.
static RGBFrameHeader DescribeFrame(uint32_t width, uint32_t height)
{
    constexpr int32_t pixelsPerMetre = 3000;   // only matters for a picture that is printed
    return {.size = sizeof(RGBFrameHeader),
            .width = int32_t(width),
            .height = int32_t(-height),   // negative, as in a BMP file whose top row comes first
            .planes = 1,
            .bitsPerPixel = 24,
            .compression = 0,
            .imageSize = width * height * 3,
            .pixelsPerMetreX = pixelsPerMetre,
            .pixelsPerMetreY = pixelsPerMetre,
            .coloursUsed = 0,
            .coloursImportant = 0};
}

// Loads the library, and starts the capture. Returns false if one of them fails; the reason is then in the log, and the
// object can only be destroyed.
bool CaptureRGB::Initialize()
{
    MutexLock guard(controlLock);
    kind = RGB;
    if (!LoadLibrary())
        return false;
    const InputChoice choice = SelectInput();
    bitmap.header = DescribeFrame(choice.lastInputWidth, choice.lastInputHeight);
    Receiver = this;   // before the start, because frames may arrive at once
    if (StartCapture(choice.index) != 0) {
        Log("Start Capture failed, after proper initialization");
        return false;
    }
    LoadSettings();
    return true;
}

static bool IsUsableSignal(uint32_t signalType)
{
    constexpr uint32_t noSignal = 0, unusableSignal = 6;
    return signalType != noSignal && signalType != unusableSignal;
}

// Chooses the last input with a signal. If there is none, or after an error, chooses the first input.
CaptureRGB::InputChoice CaptureRGB::SelectInput()
{
    InputChoice choice;
    uint32_t count = 0;
    if (library->RGBGetNumberOfInputs(&count) != 0 || count == 0) {
        Log("Capture RGB, No Valid Inputs");
        return choice;
    }

    uint32_t lastWithSignal = 0;
    for (uint32_t index = 0; index < count; ++index) {
        uint32_t signalType = 0, refreshRate = 0;
        if (library->RGBGetInputSignalType(index, &signalType, &choice.lastInputWidth, &choice.lastInputHeight,
                                           &refreshRate) != 0) {
            Log(String::Format("Unable to get Input Signal Types: %u iteration %u", count, index));
            return choice;
        }
        if (IsUsableSignal(signalType))
            lastWithSignal = index;
    }
    choice.index = lastWithSignal;
    return choice;
}

// Has the library call the three static functions of this class, which find the object in `Receiver`. Returns the first
// error, or 0.
uint32_t CaptureRGB::RegisterCallbacks()
{
    constexpr uintptr_t noUserData = 0;
    if (const uint32_t error = library->RGBSetFrameCapturedFn(input, OnFrameCaptured, noUserData))
        return error;
    if (const uint32_t error = library->RGBSetNoSignalFn(input, OnNoSignal, noUserData))
        return error;
    return library->RGBSetInvalidSignalFn(input, OnInvalidSignal, noUserData);
}

// Returns 0, or an error code if the input can't deliver this format.
uint32_t CaptureRGB::ChoosePixelFormat()
{
    if (const uint32_t error = library->RGBSetPixelFormat(input, PixelFormat))
        return error;
    uint32_t usedFormat = 0;
    if (const uint32_t error = library->RGBGetPixelFormat(input, &usedFormat))
        return error;
    return usedFormat == PixelFormat ? 0 : OtherPixelFormat;
}

// Prepares the open input: it is to deliver every frame, completely and in full size. Returns the first error, or 0.
uint32_t CaptureRGB::ConfigureInput()
{
    constexpr uint32_t droppedFrames = 0, isOff = 0;
    if (const uint32_t error = library->RGBSetFrameDropping(input, droppedFrames))
        return error;
    if (const uint32_t error = RegisterCallbacks())
        return error;
    if (const uint32_t error = ChoosePixelFormat())
        return error;
    if (const uint32_t error = library->RGBSetDownScaling(input, isOff))
        return error;
    return library->RGBEnableCropping(input, isOff);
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
    returnsBuffers = true;   // must be set before the first frame arrives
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
    picture.Close();   // frames that still arrive are ignored
    constexpr uint32_t isOff = 0;
    const uint32_t bufferError = library->RGBUseOutputBuffers(input, isOff);
    LogIfFailed("RGB StopCapture Error 1 : ", bufferError);
    if (bufferError == 0)   // the output buffers are off now
        returnsBuffers = false;
    LogIfFailed("RGB StopCapture Error 2 : ", library->RGBStopCapture(input));
    const RGBHandle closedInput = std::exchange(input, 0);
    return LogIfFailed("RGB StopCapture Error 3: ", library->RGBCloseInput(closedInput));
}

// Selects the input again, because another one may have a signal by now. Returns 0 or an error code.
uint32_t CaptureRGB::Restart()
{
    MutexLock guard(controlLock);
    StopCapture();
    return StartCapture(SelectInput().index);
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

// Requests this size from the library. If the library reports that the width is impossible, only the height is
// requested. Returns false if the library refuses what was requested.
static bool RequestSize(const CaptureLibrary& library, RGBHandle input, uint32_t width, uint32_t height)
{
    const bool isWidthPossible = library.RGBTestCaptureWidth(input, width) == 0;
    if (isWidthPossible && library.RGBSetCaptureWidth(input, width) != 0)
        return false;
    return library.RGBSetCaptureHeight(input, height) == 0;
}

// Sets the size of the source, limited to the possible range. If the library refuses it, the capture stops.
void CaptureRGB::SetCaptureSize(uint32_t width, uint32_t height)
{
    MutexLock guard(controlLock);
    if (!input)
        return;
    const bool isAccepted = RequestSize(*library, input, captureWidth.Limit(width), captureHeight.Limit(height));
    if (!isAccepted)
        StopCapture();
    RefreshCaptureInfo();   // reads the size that the source has now
}

// --- Frames

void CaptureRGB::Draw()
{
    if (picture.Draw(overlay.Get()))
        ++framesDrawn;
}

// The library calls this on any thread, for each frame. `Receiver` is the only CaptureRGB object. It exists as long as
// callbacks may come: see the destructor.
void CaptureRGB::OnFrameCaptured(uintptr_t, RGBHandle input, RGBFrameHeader* header, void* pixels, uintptr_t)
{
    CaptureRGB* const device = Receiver;
    if (!device || !device->picture.IsOpen())
        return;
    const bool isUsed = device->picture.AddFrame(header, pixels);   // copies the pixels
    const bool mustReturnBuffer = device->returnsBuffers && pixels;
    if (mustReturnBuffer)   // also that of an unused frame: the library fills it with a later one
        device->library->RGBChainOutputBuffer(input, &device->bitmap.header, pixels);
    if (isUsed)
        ++device->framesGrabbed;
}

// The library calls this on any thread when the input has lost its signal. `Receiver` is the only CaptureRGB object,
// and exists as long as callbacks may come.
void CaptureRGB::OnNoSignal(uintptr_t, RGBHandle input, uintptr_t)
{
    if (CaptureRGB* const device = Receiver) {
        device->picture.LoseSignal();
        device->library->RGBNoSignal(input);   // the library's own handling
    }
}

// The library calls this on any thread when the grabber can't show the input's signal. `Receiver` is the only
// CaptureRGB object, and exists as long as callbacks may come.
void CaptureRGB::OnInvalidSignal(uintptr_t, RGBHandle input, uint32_t horizontalClock, uint32_t verticalClock,
                                 uintptr_t)
{
    if (CaptureRGB* const device = Receiver) {
        device->picture.LoseSignal();
        device->library->RGBInvalidSignal(input, horizontalClock, verticalClock);   // the library's own handling
    }
}

}
