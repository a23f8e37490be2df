// What the regions of interest touch, as a page for the headset.
#include "vr/VRDocument.h"

#include "findings/Report.h"
#include "gui/tasks/GuiTaskQueue.h"
#include "gui/tasks/ProgressIndicator.h"
#include "gui/tasks/Workers.h"
#include "template/DataSynk.h"
#include "vr/kit/TextWindow3D.h"
#include "vr/scene/SceneInRoom.h"

namespace osmara {

static void AppendHeadingText(const ReportHeading& heading, String& text)
{
    text += heading.header->name.Trim() + "\n";
    for (const ReportRow& row : heading.rows)
        if (const String sentence = row.text.Trim().ReplaceAll("\n", " "); !sentence.empty())
            text += "<{" + String(row.element->id) + ", " + sentence + " }>\n";
    text += "\n";
}

// The worker runs one check after the other, so the last page is that of the last change.
void VRDocument::AreaCreatedCallback()
{
    if (ShownArea())
        PostBackgroundOpenGLTask("VRDocument::AreaCreatedCallback",
                                 [self = shared_from_this()] { self->CheckIntersections(); });
}

void VRDocument::CheckIntersections()
{
    const auto area = ShownArea();
    if (!area)
        return;
    ProgressIndicator unseen;
    area->CheckRoiIntersections(unseen, [this, opening = area->GetGeometry()](std::vector<OverlapInfo> findings) {
        PostToGuiThread("VRDocument::OnIntersections",
                        [self = shared_from_this(), opening, findings = std::move(findings)] {
                            if (IsOpen(opening))
                                self->OnIntersections(findings);
                        });
    });
}

void VRDocument::OnIntersections(const std::vector<OverlapInfo>& findings)
{
    String text;
    for (const ReportHeading& heading : BuildReport(findings, std::nullopt))
        AppendHeadingText(heading, text);
    ReportWindow->SetText(text);
    lastElementId = 0;   // the page that was read last may be asked for again from this one
}

}
