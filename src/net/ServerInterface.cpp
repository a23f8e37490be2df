#include "net/ServerInterface.h"

#include "foundation/ConfinedFile.h"
#include "foundation/FileReplacement.h"
#include "foundation/Paths.h"
#include "foundation/Thread.h"
#include "gui/tasks/Workers.h"
#include "knowledge/Page.h"

#include <filesystem>

namespace osmara {

static String FirstLineOfFile(const String& path)   // empty if the file is missing
{
    const std::vector<String> lines = BytesToString(ReadFileBytes(path)).Split('\n');
    return lines.empty() ? String() : lines.front().Trim('\r').Trim();
}

ServerInterface::ServerInterface()
{
    folder = FromNativePath(FirstLineOfFile(BaseDirectory + "\\servers.cfg"));
    if (!folder.empty() && folder.back() != '\\')
        folder += '\\';
}

ServerInterface::~ServerInterface() = default;

int ServerInterface::ServerCount() const
{
    return folder.empty() ? 0 : 1;
}

// Checks whether the server's folder can be reached: there is no permanent connection. IsConnected returns the result
// of the latest check. If `wait` is true, this also returns it. Otherwise this always returns false, and the check runs
// in the background, because a folder on another machine may take long to answer.
bool ServerInterface::Connect(bool wait)
{
    if (folder.empty())   // there is no server
        return false;
    const auto checkFolder = [path = NativePath(folder), isReachable = connected] {
        std::error_code error;   // is only passed so that is_directory doesn't throw
        *isReachable = std::filesystem::is_directory(path, error);
    };
    if (wait) {
        checkFolder();
        return IsConnected();
    }
    // This is called four times a minute. RunDetachedTask would write to the log and draw a frame each time.
    StartThread(checkFolder);
    return false;
}

bool ServerInterface::KeepAlive(bool wait)
{
    return Connect(wait);
}

// If `wait` is true, runs the task at once, and returns whether it has succeeded. Otherwise runs it on another thread,
// and returns false, because the result isn't known yet.
static bool RunNowOrLater(bool wait, const char* taskName, const std::function<bool()>& task)
{
    if (wait)
        return task();
    RunDetachedTask(taskName, task);
    return false;
}

// Makes the target's folder if necessary. Returns false if the source is missing or empty.
static bool CopyWholeFile(const String& source, const String& target)
{
    const String contents = BytesToString(ReadFileBytes(source));
    if (contents.empty())
        return false;
    MakeDirectories(target);
    return ReplaceFile(target, contents);
}

static String PathOnServer(const String& localPath)   // relative to the server's folder
{
    return SaveFilesUploadPath(localPath, "", "SaveFiles");
}

bool ServerInterface::GetFile(bool wait, const String& path)
{
    const auto copy = [source = folder + PathOnServer(path), path] { return CopyWholeFile(source, path); };
    return IsConnected() && RunNowOrLater(wait, "ServerInterface::GetFile", copy);
}

bool ServerInterface::SaveFiles(bool wait, const String& path)
{
    const auto copy = [path, target = folder + PathOnServer(path)] { return CopyWholeFile(path, target); };
    return IsConnected() && RunNowOrLater(wait, "ServerInterface::SaveFiles", copy);
}

// Returns nothing if there is no server, or no text about this structure.
static std::optional<String> ReadText(const String& serverFolder, int structureId)
{
    if (serverFolder.empty())
        return {};
    return ReadFileInside(serverFolder, "Texts\\" + String(structureId) + ".txt", MaxPageFileBytes);
}

// Passes the text about a structure to `deliver`, or an empty one if there is none. If `wait` is true or there is no
// server, does this at once, and returns whether there is a text. Otherwise does it on another thread, and returns
// false.
bool ServerInterface::GetText(bool wait, int id, std::function<void(int id, String text)> deliver)
{
    const auto readAndDeliver = [folder = folder, id, deliver = std::move(deliver)] {
        const std::optional<String> text = ReadText(folder, id);
        deliver(id, text.value_or(""));
        return text.has_value();
    };
    const bool hasServer = !folder.empty();
    const bool runNow = wait || !hasServer;   // without a server, there is nothing to read
    return RunNowOrLater(runNow, "ServerInterface::GetText", readAndDeliver);
}

}
