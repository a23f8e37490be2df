#pragma once

#include "browser/Scene.h"
#include "foundation/String.h"

#include <functional>
#include <optional>
#include <vector>

namespace osmara {

class ImportDicomSeries;
class SeriesVolume;
struct LoadReport;
struct ScanMark;

// Makes scene volumes of the series that the user asked for with one click, on the OpenGL worker:
//     StartSceneLoad(mode, name, [series](const SceneTicket& ticket) {
//         SeriesImport import(ticket);
//         import.Add(*series);
//         import.Finish();
//     });
class SeriesImport {
public:
    explicit SeriesImport(const SceneTicket& ticket = SceneTicket()) : ticket(ticket) {}

    struct Options {
        String objectsName = "Imported Volume Objects";   // of the volume's tool group
        std::shared_ptr<SeriesVolume> volume;             // an empty one of a kind of its own, to load into
        std::optional<size_t> multiFrameImage;            // the frames of this image, instead of the whole series
        std::function<void()> loaded;                     // the images are read: time for the next progress text
        std::function<void(SeriesVolume&)> prepare;       // last changes (name, kind, window) before it joins
    };

    // Loads the series, gives the volume its name, origin and window, uploads it and adds it to the scene. Null when
    // that fails, and when the ticket is no longer valid.
    std::shared_ptr<SeriesVolume> Add(ImportDicomSeries& series, const Options& options);
    std::shared_ptr<SeriesVolume> Add(ImportDicomSeries& series) { return Add(series, Options()); }

    void NoteFailure() { hasFailed = true; }   // of something that never came to Add
    void NoteFlaw(const String& sentence) { flaws += sentence + "\n"; }

    // Tells the user that a series has failed, or for which one the graphics card has no room, and which volumes are not
    // true to their images: each in one message.
    void Finish();

    const SceneTicket ticket;

private:
    std::shared_ptr<SeriesVolume> MakeVolume(ImportDicomSeries& series, const Options& options, LoadReport& report);

    bool hasFailed = false;
    String tooLarge;   // the name of a volume
    String flaws;
};

// Asked before the scene is emptied for them, on the main thread. False, and the user is told, when the graphics card
// can hold none of them.
bool RequireRoomOnCard(const std::vector<std::shared_ptr<ImportDicomSeries>>& series);

void TellThatNothingLoads();   // as Finish does after a failure

// From the images themselves, since a series of the archive does not know its UID.
std::shared_ptr<ScanMark> MakeScanMark(const LoadReport& report);

// The window with which the scan was looked at, in the values of its volume. Without one everything is seen.
void SetValueWindow(ImportDicomSeries& series, SeriesVolume& volume);

}
