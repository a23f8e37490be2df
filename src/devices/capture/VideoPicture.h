#pragma once

#include "devices/capture/CaptureBase.h"
#include "devices/capture/CaptureInterface.h"
#include "gl/textures/GLTexture.h"

#include <glm/vec2.hpp>

#include <optional>
#include <vector>

namespace osmara {

// The newest frame on its way from the grabber to the screen, or the test card while there is no signal. A frame that
// is not live is never shown.
class VideoPicture {
public:
    // Any thread; none of them waits for a drawing.
    void Open();
    void Close();   // until it is opened, no frame is taken
    bool IsOpen() const { return isOpen; }
    bool Take(const RGBFrameHeader* header, const void* pixels);   // false when the frame is dropped
    void LoseSignal();
    bool HasSignal() const { return hasSignal; }

    // Main thread
    bool Draw(const OverlayPlace& place);   // false when it was the card
    void Update();                          // before each drawing, and also while there is none

private:
    struct Frame {
        std::vector<uint8_t> pixels;
        int width = 0, height = 0, bytesPerPixel = 0;
    };

    void AskForDrawing();
    void NoticeSilence();
    bool MoveCard();

    // Three buffers change places: one is filled, one waits and one is uploaded.
    Mutex fillingLock;   // guards the next two; taken before waitingLock
    Frame filling;
    bool hasComplained = false;
    Mutex waitingLock;   // guards the next three, and orders a frame's signal and Close
    Frame waiting;
    bool isNew = false;
    int64_t lastCame = 0;   // milliseconds

    std::atomic<bool> isOpen = false, hasSignal = false;
    std::atomic<bool> isWatched = false;   // it was drawn since it last asked for that

    // Main thread
    Frame uploaded;
    GLTexture texture;
    glm::ivec2 cardPlace{0};
    std::optional<int64_t> cardMoved;   // milliseconds
};

}
