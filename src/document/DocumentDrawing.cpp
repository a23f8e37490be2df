// How GLDocument draws a frame: the scene, the controls, and some texts in front of them.

#include "devices/capture/CaptureBase.h"
#include "document/ApplicationState.h"
#include "document/Features.h"
#include "document/GLDocument.h"
#include "document/Screenshot.h"
#include "foundation/DateTime.h"
#include "foundation/Paths.h"
#include "gl/GLScopes.h"
#include "gl/text/Font.h"
#include "gl/textures/GLTexture.h"
#include "gl/view/DrawSettings.h"
#include "gui/Projection.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/tasks/FrameRequest.h"

#include <GL/glew.h>

#include <algorithm>
#include <cmath>
#include <optional>

namespace osmara {

// Draws the scene, and then all controls and some texts in front of it. Main thread.
void GLDocument::Render()
{
    DrawScene();
    BeginGuiFrame();
    HeadControl::Render();   // also runs the tasks that were posted to this thread
    glLoadIdentity();        // the texts are placed relative to the window, not to the last control
    DrawStructureName();
    DrawCaption();
    EndGuiFrame();
}

// Draws the frame grabber's video, whose rectangle is in pixels of the whole window.
static void DrawVideo(CaptureBase& grabber)
{
    SetWindowViewport();
    const PushedMatrix savedMatrix;
    grabber.Draw();
}

// Draws the picture that the user has chosen with the tool "Overlay". Its rectangle is in pixels of the current tile:
// in passive stereo each eye has a tile, otherwise there is one for the whole window.
static void DrawOverlayImage(GLTexture& picture, const GLDocument::Rectangle& area)
{
    SetTileProjection();
    SetTileViewport();
    glLoadIdentity();
    picture.Draw(area.left, area.top, area.width, area.height);
}

// Draws the video, the picture of "Overlay" and the scene, one over the other.
void GLDocument::DrawScene()
{
    const std::shared_ptr<CaptureBase> grabber = CaptureDevice.Get();
    if (captureOverlayOn && grabber && !IsThinClient())
        DrawVideo(*grabber);
    if (GLTexture* const picture = overlayImage)
        DrawOverlayImage(*picture, overlayRect.Get());

    const std::shared_ptr<Control> scene = GetBackgroundControl();
    if (scene && bodyAreaActive && !IsSceneCovered()) {
        const PushedMatrix savedMatrix;
        scene->Draw();
    }
}

// Draws the name of the structure under the pointer beside it. Not in front of a menu, a prompt or a message.
void GLDocument::DrawStructureName()
{
    const bool hasName = bodyAreaActive && !currentStructureName.empty();
    if (!hasName || !DrawSettings()->ShowNames || CurrentPopup.Get() || IsMessageShown())
        return;

    const MouseEventArgs pointer = LastGuiMouseEvent();
    const int lineHeight = GuiFont->GetLineHeight();
    const int besidePointer = static_cast<int>(pointer.x) + lineHeight;
    constexpr int rightMargin = 4, unlimitedWidth = 0;   // GUI pixels; the name is only split at its line breaks
    int y = std::max(static_cast<int>(pointer.y) - lineHeight, 0);
    for (const String& line : GuiFont->WrapText(currentStructureName, unlimitedWidth)) {
        const int rightmost = GuiWidth() - GuiFont->GetTextWidth(line) - rightMargin;
        GuiFont->DrawTextWithBackground(Color::LightBlue, std::min(besidePointer, rightmost), y, line, Color::Black);
        y += lineHeight;
    }
}

// Whether `isTaken` is false at all points of a grid in this area, in GUI pixels. The points are a text line apart.
template <class IsTaken>
static bool IsAreaFree(int left, int top, int width, int height, IsTaken isTaken)
{
    const int lineHeight = GuiFont->GetLineHeight();
    for (int offset = 0; offset < width + lineHeight; offset += lineHeight) {
        const int x = left + std::min(offset, width - 1);   // the last column is the area's right edge
        for (int y = top; y <= top + height; y += lineHeight)
            if (isTaken(MouseEventArgs(x, y)))
                return false;
    }
    return true;
}

// The caption's size and its lowest possible position, in GUI pixels.
struct CaptionSpace {
    int left, lowestTop, width, height;
};

// Returns the lowest top at which the caption covers no form. Returns nothing if there is none, because a form fills
// the window.
static std::optional<int> FindTopAboveForms(const Control& document, const CaptionSpace& caption)
{
    const auto children = document.GetChildren();
    const auto isInForm = [&](const MouseEventArgs& point) {
        // A message box is ignored, because it counts as being everywhere.
        return std::ranges::any_of(children, [&](const auto& child) {
            return child != MessageBoxFormInstance.Get() && child->HitTest(point);
        });
    };
    for (int top = caption.lowestTop; top > 0; top -= GuiFont->GetLineHeight() / 2)
        if (IsAreaFree(caption.left, top, caption.width, caption.height, isInForm))
            return top;
    return {};
}

// Returns left and top of the lowest area in the lower half of the window where the caption may cover forms, but no
// text.
static std::optional<glm::ivec2> FindAreaWithoutText(Control& document, const CaptionSpace& caption)
{
    const auto isOnText = [&](const MouseEventArgs& point) {
        const auto control = document.GetControlAt(point);
        return control && !control->GetText().empty();
    };
    const int lineHeight = GuiFont->GetLineHeight();
    for (int top = caption.lowestTop; top > GuiHeight() / 2; top -= lineHeight / 2)
        for (int left = caption.left; left + caption.width < GuiWidth(); left += lineHeight)
            if (IsAreaFree(left, top, caption.width, caption.height, isOnText))
                return glm::ivec2(left, top);
    return {};
}

// Returns left and top of the caption, in GUI pixels. It is in the lower left corner, but above the panels and tabs
// that are there. If a form fills the window, the caption covers a part of the form, if possible one without text.
static glm::ivec2 FindCaptionPosition(Control& document, int width, int height)
{
    constexpr int left = 5, lowestLineFromBottom = 25;   // from the top of the caption's last line to the window's edge
    const int lowestBottom = GuiHeight() - lowestLineFromBottom + GuiFont->GetLineHeight();
    const int lowestTop = lowestBottom - height;
    const CaptionSpace caption{left, lowestTop, width, height};
    if (const auto top = FindTopAboveForms(document, caption))
        return {left, *top};
    return FindAreaWithoutText(document, caption).value_or(glm::ivec2(left, lowestTop));
}

// The last screenshot whose path the caption has shown, and since when. Main thread.
static struct {
    int number = 0;   // 0 for none
    int64_t startMs = 0;
} ShownScreenshot;

// Called before the caption is drawn. If there is a new screenshot, its path is shown from now on.
static void ShowPathOfNewScreenshot()
{
    if (ShownScreenshot.number != ScreenshotCount)
        ShownScreenshot = {ScreenshotCount, Milliseconds()};
}

// The path of a screenshot is shown for some seconds, and slowly fades. Returns how far it has faded, from 0 to 1, or
// nothing if it is not shown.
static std::optional<double> GetFadingOfScreenshotPath()
{
    constexpr double fadeSeconds = 5;
    const double faded = static_cast<double>(Milliseconds() - ShownScreenshot.startMs) / 1000 / fadeSeconds;
    const bool isShown = ShownScreenshot.number > 0 && faded <= 1;
    return isShown ? std::optional(faded) : std::nullopt;
}

// Returns the opacity of a fading text: from 255 at the start to 180 at the end, faster and faster.
static int FadingAlpha(double faded)
{
    return static_cast<int>(255 * std::sqrt(0.5 + 0.5 * std::sqrt(1 - faded)));
}

static std::vector<String> FindWarnings()
{
    const bool hasSeveralPatients = Features.hasSeveralPatients && Features.hasSeveralPatients();
    return hasSeveralPatients ? std::vector<String>{"Scans of Several Patients?"} : std::vector<String>();
}

static const char* const CaptionNotice = "Not for diagnosis or treatment";

namespace {

struct CaptionLine {
    String text;
    int alpha;   // from 0, transparent, to 255
    bool isFading;
};

}

// Returns the last line of the caption: the notice and, for some seconds after a screenshot, the path of its file.
static CaptionLine MakeLastCaptionLine()
{
    const std::optional<double> faded = GetFadingOfScreenshotPath();
    // The next screenshot must not contain the path of the last one.
    if (!faded || ScreenshotRequested)
        return {.text = CaptionNotice, .alpha = 128, .isFading = false};
    const String path = PathForDisplay(LastScreenshotPath);
    return {.text = String(CaptionNotice) + " (Screenshot Captured #" + ScreenshotCount + ": " + path + ")",
            .alpha = FadingAlpha(*faded),
            .isFading = true};
}

// Draws the caption in the lower left corner: a warning if the scans may be of several patients, and below it the last
// line.
void GLDocument::DrawCaption()
{
    ShowPathOfNewScreenshot();
    const CaptionLine lastLine = MakeLastCaptionLine();
    if (lastLine.isFading)
        RequestFrame();   // with the next opacity

    // The path of a screenshot doesn't count for the width: it may extend over the forms.
    const std::vector<String> warnings = FindWarnings();
    const int width = std::max(GuiFont->GetTextWidth(CaptionNotice), GuiFont->GetMaxLineWidth(warnings));
    const int lineHeight = GuiFont->GetLineHeight(), warningHeight = int(warnings.size()) * lineHeight;
    const glm::ivec2 position = FindCaptionPosition(*this, width, warningHeight + lineHeight);

    const Color orange(255, 160, 0), grey(128, 128, 128, lastLine.alpha);
    GuiFont->DrawLinesWithBackground(orange, position.x, position.y, warnings, Color::Black);
    GuiFont->DrawText(grey, position.x, position.y + warningHeight, lastLine.text);
}

}
