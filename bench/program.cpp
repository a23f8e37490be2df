#include "bench/Bench.h"

#include "app/Frame.h"
#include "app/GLWindow.h"
#include "dicom/storage/StoreSCP.h"
#include "dicom/tests/samples/SampleSeries.h"
#include "document/ApplicationState.h"
#include "document/EULAForm.h"
#include "document/Fonts.h"
#include "document/GLDocument.h"
#include "foundation/Paths.h"
#include "foundation/Settings.h"
#include "gl/shaders/ShaderManager.h"
#include "gui/WindowGeometry.h"
#include "gui/forms/MessageBoxForm.h"
#include "testing/TemporaryFolder.h"

#include <GL/glew.h>

#include <cstdlib>
#include <filesystem>
#include <future>
#include <optional>

using namespace osmara;

constexpr int width = 1600, height = 900;

static double SecondsAFrame()
{
    constexpr int frames = 10;
    const auto renderFrames = [] {
        for (int i = 0; i < frames; ++i)
            RenderFrame();
    };
    RenderFrame();   // the first frame takes longer
    return Seconds(renderFrames) / frames;
}

// Returns the time of the longest frame while a thousand images arrive, as from the storage service.
static double LongestFrameWhileReceiving(GLDocument& document, const std::string& folder)
{
    SampleSeries series;
    series.columns = series.rows = 16;
    series.slices = 1000;
    const std::vector<std::string> paths = WriteSeries(series, folder + "/series");
    const auto arrival = std::async(std::launch::async, [&] {
        const auto service = document.storeSCP.Get();
        for (const std::string& path : paths)
            service->FileReceived(service, FromNativePath(path));
    });
    double longest = 0;
    while (arrival.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
        longest = std::max(longest, Seconds(RenderFrame, 1));
    return longest;
}

static String Lines(int count)
{
    String text;
    for (int i = 0; i < count; ++i)
        text += "A line of the agreement, as long as most of them are and with some words in it\n";
    return text;
}

// Returns the time until the window is visible, still without any contents; nullopt if there is no window to be had.
static std::optional<double> SecondsToOpenWindow()
{
    bool isOpen = false;
    const double seconds = Seconds(
        [&] {
            isOpen = CreateGLWindow("Benchmark");
            ClearAndSwap();
        },
        1);
    return isOpen ? std::optional(seconds) : std::nullopt;
}

// Creates the document in the open window. Returns the time until the first frame, in which the agreement is visible.
static double SecondsToStart()
{
    return Seconds(
        [] {
            LoadFonts(false);
            LoadShaders();
            const auto document = MakeControl<GLDocument>();
            Document.Set(document);
            RootControl.Set(document);
            document->CreateStandardForms();
            RenderFrame();
        },
        1);
}

// Measures frames with the agreement, which must be open. Returns the time for one with 200 lines of text.
static double MeasureAgreement(double emptyFrame)
{
    const auto page = EULAFormInstance.Get();
    page->ShowText(Lines(200), {});
    const double frame = SecondsAFrame();
    Report("Frame with the agreement against clear and swap", frame / emptyFrame, 10);
    page->ShowText(Lines(2000), {});
    Report("Frame with 2,000 lines of text against 200", SecondsAFrame() / frame, 1.5);
    return frame;
}

static double SecondsWithScreenshot()
{
    return Seconds([] {
        ScreenshotRequested = true;   // RenderFrame resets this
        RenderFrame();
    });
}

int main()
{
    const TemporaryFolder folder;
    std::filesystem::current_path(folder.Path());
    GetBaseDirectory();   // makes the current folder the program's
    setenv("SDL_VIDEODRIVER", "offscreen", 0);
    Settings::WindowWidth = width;
    Settings::WindowHeight = height;
    Settings::GuiScalePercent = 100;

    const std::optional<double> window = SecondsToOpenWindow();
    if (!window)
        return 1;
    UpdateWindowGeometry(width, height);
    const double emptyFrame = Seconds([] {
        ClearAndSwap();
        glFinish();
    });
    Report("Start until the agreement is seen against the bare window", (*window + SecondsToStart()) / *window, 3);

    const double frame = MeasureAgreement(emptyFrame);
    Report("Frame that is written as a screenshot against the others", SecondsWithScreenshot() / frame, 5);
    const std::shared_ptr<GLDocument> document = Document.Get();
    Report("Longest frame while 1,000 instances arrive against the others",
           LongestFrameWhileReceiving(*document, folder.Path()) / frame, 3);

    document->StopServices(1000);
    DeleteFolderAndExit(folder.Path());
}
