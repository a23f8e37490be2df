// What the document draws outside the tree of controls.

#include "devices/capture/CaptureBase.h"
#include "document/Features.h"
#include "document/GLDocument.h"
#include "document/Screenshot.h"
#include "foundation/DateTime.h"
#include "gl/GLScopes.h"
#include "gl/text/Font.h"
#include "gl/textures/GLTexture.h"
#include "gl/view/DrawSettings.h"
#include "gui/Projection.h"
#include "gui/WindowGeometry.h"
#include "gui/tasks/FrameRequest.h"

#include <GL/glew.h>

#include <algorithm>
#include <cmath>

namespace osmara {

void GLDocument::Render()
{
    DrawScene();
    BeginGuiFrame();
    HeadControl::Render();   // runs the waiting tasks first
    glLoadIdentity();
    DrawStructureName();
    DrawCaption();
    EndGuiFrame();
}

void GLDocument::DrawScene()
{
    const std::shared_ptr<CaptureBase> grabber = CaptureDevice.Get();
    if (captureOverlayOn && grabber && !IsThinClient()) {
        SetWindowViewport();
        const PushedMatrix matrix;
        grabber->Draw();
    }
    if (GLTexture* const picture = overlayImage) {
        SetTileProjection();
        SetTileViewport();
        glLoadIdentity();
        const Rectangle place = overlayRect.Get();
        picture->Draw(place.left, place.top, place.width, place.height);
    }
    const std::shared_ptr<Control> scene = GetBackgroundControl();
    if (scene && bodyAreaActive && !IsSceneCovered()) {
        const PushedMatrix matrix;
        scene->Draw();
    }
}

void GLDocument::DrawStructureName()
{
    if (!bodyAreaActive || currentStructureName.empty() || !DrawSettings()->ShowNames || OpenPopup.Get())
        return;
    const MouseEventArgs pointer = LastGuiMouseEvent();
    const int lineHeight = GuiFont->GetLineHeight();
    int y = std::max(static_cast<int>(pointer.y) - lineHeight, 0);
    for (const String& line : GuiFont->WrapText(currentStructureName, 0)) {
        const int x = std::min(static_cast<int>(pointer.x) + lineHeight, GuiWidth() - GuiFont->GetTextWidth(line) - 4);
        GuiFont->DrawTextWithBackground(Color::LightBlue, x, y, line, Color::Black);
        y += lineHeight;
    }
}

// The line in the lower left corner. For a second it tells of a screenshot, and fades.
void GLDocument::DrawCaption()
{
    static int toldCount = 0;
    static int64_t toldAt = 0;
    if (toldCount != ScreenshotCount) {
        toldCount = ScreenshotCount;
        toldAt = Milliseconds();
    }
    String caption = "Not for diagnosis or treatment";   // at 1280 pixels it must end before the tab "Controls"
    int alpha = 128;
    const double seconds = static_cast<double>(Milliseconds() - toldAt) / 1000;
    if (toldCount > 0 && seconds <= 1) {
        alpha = static_cast<int>(255 * std::sqrt(0.5 + 0.5 * std::sqrt(1 - seconds)));
        caption = caption + " (Screenshot Captured #" + toldCount + ")";
        RequestFrame();   // until it has faded
    }
    SetTileProjection();
    SetTileViewport();
    glLoadIdentity();
    GuiFont->DrawText(Color(128, 128, 128, alpha), 5, TileHeight() - 25, caption);
}

}
