#include "devices/capture/VideoPicture.h"

#include "foundation/DateTime.h"
#include "foundation/Log.h"
#include "gui/WindowGeometry.h"
#include "gui/tasks/FrameRequest.h"

#include <GL/glew.h>

#include <random>
#include <utility>

namespace osmara {

// --- From the grabber

void VideoPicture::Open()
{
    isOpen = true;
}

void VideoPicture::Close()
{
    MutexLock guard(newestFrameLock);   // waits for a frame that is being added
    isOpen = false;
    LoseSignal();
}

// From now on, Draw shows the test card, until the next frame arrives. Any thread.
void VideoPicture::LoseSignal()
{
    const bool hadSignal = hasSignal.exchange(false);
    if (hadSignal)
        RequestFrameIfDrawn();
}

// Requests that the window is drawn again, but only if the picture was drawn since the last request: a video that is
// switched off must not cause any drawing.
void VideoPicture::RequestFrameIfDrawn()
{
    if (wasDrawn.exchange(false))
        RequestFrame();
}

// Must be checked for every frame, because the header decides how many bytes are read from the pixels.
static bool IsUsable(const RGBFrameHeader& header)
{
    constexpr int64_t longestSide = 16384;   // pixels
    const auto isValidSide = [](int64_t length) { return length != 0 && std::abs(length) <= longestSide; };
    const bool hasValidFormat = header.bitsPerPixel == 24 || header.bitsPerPixel == 32;
    return hasValidFormat && isValidSide(header.width) && isValidSide(header.height);
}

// Reuses the memory of `copy`, which contains an old frame.
void VideoPicture::CopyFrame(const RGBFrameHeader& header, const void* pixels, Frame& copy)
{
    copy.width = std::abs(header.width);
    copy.height = std::abs(header.height);   // may be negative; the top row comes first anyway
    copy.bytesPerPixel = header.bitsPerPixel / 8;
    const size_t byteCount = size_t(copy.width) * copy.height * copy.bytesPerPixel;
    const auto* const bytes = static_cast<const uint8_t*>(pixels);
    copy.pixels.assign(bytes, bytes + byteCount);
}

// The previous frame would look live, so the test card is shown. Only the first bad frame is logged. The caller holds
// fillingLock.
void VideoPicture::DropBadFrame()
{
    if (!hasLoggedBadFrame)
        Log("Capture RGB, a frame without a usable picture is dropped");
    hasLoggedBadFrame = true;
    LoseSignal();
}

// Makes the frame in `filling` the newest one, which Draw shows. Returns false if the picture was closed. The caller
// holds fillingLock, which is always taken before newestFrameLock.
bool VideoPicture::PublishFilledFrame()
{
    MutexLock guard(newestFrameLock);
    if (!isOpen)
        return false;
    std::swap(filling, newestFrame);
    lastFrameTimeMs = Milliseconds();
    isNew = hasSignal = true;
    RequestFrameIfDrawn();
    return true;
}

// Copies a frame of the grabber, and has it drawn. Returns false if it can't be used. Any thread. Draw never waits for
// the copying, which only locks `filling`.
bool VideoPicture::AddFrame(const RGBFrameHeader* header, const void* pixels)
{
    MutexLock fillingGuard(fillingLock);
    if (!header || !pixels || !IsUsable(*header)) {
        DropBadFrame();
        return false;
    }
    CopyFrame(*header, pixels, filling);
    return PublishFilledFrame();
}

// --- To the screen

// The picture "NO SIGNAL".
static GLTexture& TestCard()
{
    constexpr int testCardResource = 300;
    return *GetResourceTexture(testCardResource);
}

// Moves the test card to a random position every three seconds, so that it is not mistaken for a frozen video. Returns
// whether it has moved.
bool VideoPicture::MoveTestCard()
{
    constexpr int64_t periodMs = 3000;
    if (testCardMoveTimeMs && Milliseconds() - *testCardMoveTimeMs < periodMs)
        return false;
    const auto randomPosition = [](int freeLength) {
        return freeLength > 0 ? int(std::random_device()() % freeLength) : 0;
    };
    testCardPosition = {randomPosition(TileWidth() - TestCard().Width()),
                        randomPosition(TileHeight() - TestCard().Height())};
    testCardMoveTimeMs = Milliseconds();
    return true;
}

// A library may stop delivering frames without a notification. The lock keeps a new frame from arriving between the two
// steps: the test card would then hide it.
void VideoPicture::DetectSignalLoss()
{
    constexpr int longestPauseMs = 1000;   // any source delivers many frames in this time
    MutexLock guard(newestFrameLock);
    if (Milliseconds() - lastFrameTimeMs > longestPauseMs)
        LoseSignal();
}

// Called in each pass of the main loop while the video is switched on.
void VideoPicture::Update()
{
    DetectSignalLoss();
    if (!hasSignal && MoveTestCard())
        RequestFrame();
}

void VideoPicture::DrawTestCard()
{
    MoveTestCard();
    TestCard().Draw(testCardPosition.x, testCardPosition.y, TestCard().Width(), TestCard().Height());
}

// Moves the newest frame to `uploaded`. Returns false if that was already done. AddFrame waits at most for this swap,
// and not for the drawing.
bool VideoPicture::TakeNewestFrame()
{
    MutexLock guard(newestFrameLock);
    if (!isNew)
        return false;
    isNew = false;
    std::swap(newestFrame, uploaded);
    return true;
}

// Copies the frame in `uploaded` to the texture. If this fails, there is no texture, because an outdated frame must not
// be shown.
void VideoPicture::UploadFrame()
{
    const unsigned format = uploaded.bytesPerPixel == 3 ? GL_BGR : GL_BGRA;
    const unsigned storedFormat = GL_RGB8;   // without alpha, because a fourth byte is unused
    const bool isUploaded = texture.Upload2D(uploaded.pixels.data(), uploaded.width, uploaded.height, GL_UNSIGNED_BYTE,
                                             format, storedFormat, GL_CLAMP_TO_EDGE);
    if (!isUploaded)
        texture.Delete();
}

// Draws the newest frame, or the test card if there is no signal. Returns whether it was a frame. Main thread.
bool VideoPicture::Draw(const VideoRectangle& rectangle)
{
    wasDrawn = true;   // from now on, a change of the picture requests a frame
    glLoadIdentity();
    if (!hasSignal) {
        DrawTestCard();
        return false;
    }
    if (TakeNewestFrame())
        UploadFrame();
    texture.flip = true;   // the top row comes first
    texture.Draw(rectangle.left, rectangle.top, rectangle.width, rectangle.height);
    return true;
}

}
