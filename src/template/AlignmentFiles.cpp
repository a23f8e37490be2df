#include "template/AlignmentFiles.h"

#include "foundation/DateTime.h"
#include "foundation/FileReplacement.h"
#include "foundation/Log.h"
#include "foundation/Paths.h"
#include "gui/forms/MessageBoxForm.h"
#include "gui/tasks/Workers.h"
#include "template/Alignment.h"

#include <tinyxml2.h>

#include <algorithm>
#include <functional>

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

static bool IsWhole(const String& text)
{
    return tinyxml2::XMLDocument().Parse(text.c_str(), text.size()) == tinyxml2::XML_SUCCESS;
}

String AlignmentFiles::ReadOlder(const String& scanName, const String& scanHash) const
{
    const String start = BaseDirectory + "\\Alignments\\Alignment.";
    if (scanName.empty())   // many series have none: nothing but their voxels tells them apart
        return Read(start + scanHash + ".xml");
    const String name = start + SafeFileName(scanName);
    if (const auto own = TryRead(name + "." + scanHash.Substring(0, 8) + ".xml"); !own || !own->empty())
        return own.value_or(String());
    const String ofAnyScan = Read(name + ".xml"), owner = Alignment::Read(ofAnyScan).scanHash;
    return owner.empty() || owner == scanHash ? ofAnyScan : String();
}

String AlignmentFiles::Read(const String& path) const
{
    return TryRead(path).value_or(String());
}

std::optional<String> AlignmentFiles::TryRead(const String& path) const
{
    MutexLock guard(lock);
    for (const std::map<String, String>& texts : {std::cref(waiting), std::cref(known)})
        if (const auto text = texts.find(path); text != texts.end())
            return text->second;
    const bool isThere = MayExist(path);   // asked first: another viewer may just be making it
    const String text = isThere ? BytesToString(ReadFileBytes(path)) : String();
    if (!isThere || IsWhole(text)) {
        unread.erase(path);
        untold.erase(path);
        if (!waiting.empty())
            known[path] = text;
        return text;
    }
    if (unread.insert(path).second)
        untold.insert(path);
    return std::nullopt;
}

void AlignmentFiles::TellUnread()
{
    std::set<String> paths;
    {
        MutexLock guard(lock);
        paths.swap(untold);
    }
    for (const String& path : paths) {
        const String name = "\"" + ForDisplay(path.Substring(BaseDirectory.size() + 1));
        Log("Alignment could not be read: " + path);
        ShowMessageBox(
            "Alignment Error",
            "A stored alignment could not be read, and the scan lies as if it had none.  Its file stays as " + name +
                "\", or as " + name + ".old\" once there is a new one in its place.");
    }
}

void AlignmentFiles::Save(const String& path, const String& text)
{
    MutexLock guard(lock);
    waiting[path] = text;
}

bool AlignmentFiles::IsUnread(const String& path) const
{
    MutexLock guard(lock);
    return unread.contains(path);
}

void AlignmentFiles::KeepAside(const String& path)
{
    MutexLock guard(lock);
    spared.insert(path);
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

bool AlignmentFiles::MakeRoom(const String& path)
{
    {
        MutexLock guard(lock);
        if (!unread.contains(path) && !spared.contains(path))
            return true;
    }
    if (!MoveAside(path))
        return false;
    MutexLock guard(lock);
    unread.erase(path);
    spared.erase(path);
    return true;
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
    const size_t refused = std::erase_if(texts, [this](const auto& entry) {
        MakeDirectories(entry.first);
        if (MakeRoom(entry.first) && ReplaceFile(entry.first, entry.second))
            return false;
        Log("Alignment could not be written: " + entry.first);
        return true;
    });
    MutexLock guard(lock);   // only now, so that readers never find an older file in between
    if (refused > 0)
        nextWrite = Milliseconds() + 10000;   // these go on waiting: the scan must not jump back to its older place
    known.clear();
    std::erase_if(waiting, [&](const auto& entry) {
        const auto written = texts.find(entry.first);
        return written != texts.end() && written->second == entry.second;
    });
    return refused == 0;
}

}
