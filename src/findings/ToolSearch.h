#pragma once

#include "foundation/String.h"
#include "template/BodyArea.h"

namespace osmara {

// A search for what a tool touches: regions, a structure or the drill.
struct ToolSearch {
    String taskName, progressFormName, progressMessage;
    std::function<void(const BodyArea&, ProgressIndicator&, const BodyArea::FindingsCallback&)> operation;
    bool hasTool = true;   // without one, nobody waits for a report
};

// Takes the report away at once, searches the open body area on the OpenGL worker, behind the loading of its meshes,
// and shows the new report. Only the latest search gets one, and only while its body area is open. Any thread.
unsigned StartSearch(ToolSearch search);   // gives the search its number
void HideReport();                         // also that of a search that is under way
void HideReportOf(unsigned search);        // nothing when another search has followed it

}
