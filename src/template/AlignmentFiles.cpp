#include "template/AlignmentFiles.h"

#include "foundation/DateTime.h"
#include "foundation/FileReplacement.h"
#include "foundation/Log.h"
#include "foundation/Paths.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/tasks/Workers.h"
#include "template/Alignment.h"

#include <algorithm>

namespace osmara {

// The name of a scan comes from a file of somebody else's. In a path it may be a name and nothing more.
static String SafeFileName(String name)
{
    const auto isUnsafe = [](char c) {
        return static_cast<unsigned char>(c) < 32 || c == 127 || String("/\\:*?\"<>|").Find(c) != String::npos;
    };
    std::replace_if(name.begin(), name.end(), isUnsafe, '_');
    return name.Substring(0, 100);
}

String AlignmentFiles::FindPath(const String& scanName, const String& scanHash) const
{
    const String start = BaseDirectory + "\\Alignments\\Alignment.";
    if (scanName.empty())   // many series have none: nothing but their voxels tells them apart
        return start + scanHash + ".xml";
    const String name = start + SafeFileName(scanName), ofThisScan = name + "." + scanHash.Substring(0, 8) + ".xml",
                 ofAnyScan = name + ".xml";
    if (!Read(ofThisScan).empty())
        return ofThisScan;
    const String owner = Alignment::Read(Read(ofAnyScan)).scanHash;
    return owner.empty() || owner == scanHash ? ofAnyScan : ofThisScan;
}

String AlignmentFiles::Read(const String& path) const
{
    MutexLock guard(lock);
    const auto text = waiting.find(path);
    return text != waiting.end() ? text->second : BytesToString(ReadFileBytes(path));
}

void AlignmentFiles::Save(const String& path, const String& text)
{
    MutexLock guard(lock);
    waiting[path] = text;
}

void AlignmentFiles::WriteWaiting()
{
    {
        MutexLock guard(lock);
        const int64_t now = Milliseconds();
        if (waiting.empty() || isPosted || now < nextWrite)
            return;
        nextWrite = now + 200;
        isPosted = true;
    }
    PostBackgroundRegularTask("AlignmentFiles::WriteNow", [files = shared_from_this()] { files->WriteNow(); });
}

void AlignmentFiles::WriteNow()
{
    if (!WriteAll() && !isFailureTold.exchange(true))
        ShowMessageBox("Alignment Error",
                       "The alignment could not be saved: the disk may be full.  The viewer keeps it "
                       "and goes on trying, but it is lost if it cannot be saved before you quit.");
}

bool AlignmentFiles::WriteAll()
{
    MutexLock oneAtATime(writing);
    std::map<String, String> texts;
    {
        MutexLock guard(lock);
        texts = waiting;
        isPosted = false;
    }
    const size_t refused = std::erase_if(texts, [](const auto& entry) {
        MakeDirectories(entry.first);
        if (ReplaceFile(entry.first, entry.second))
            return false;
        Log("Alignment could not be written: " + entry.first);
        return true;
    });
    MutexLock guard(lock);   // only now, so that readers never find an older file in between
    if (refused > 0)
        nextWrite = Milliseconds() + 10000;   // these go on waiting: the scan must not jump back to its older place
    std::erase_if(waiting, [&](const auto& entry) {
        const auto written = texts.find(entry.first);
        return written != texts.end() && written->second == entry.second;
    });
    return refused == 0;
}

}
