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

// Checks whether the server's folder can be reached. If `wait` is true, returns the result. Otherwise returns false at
// once, and IsConnected returns the result later.
bool ServerInterface::Connect(bool wait)
{
    if (folder.empty())   // there is no server
        return false;
    const auto checkFolder = [path = NativePath(folder), isReachable = connected] {
        std::error_code error;   // is only passed so that is_directory doesn't throw
        *isReachable = std::filesystem::is_directory(path, error);
    };
    if (wait) {   // a folder on another machine may take long to answer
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

// Copies a file to or from the server. If `wait` is true, returns whether this has succeeded. Otherwise returns false
// at once, and copies in the background.
static bool CopyFile(bool wait, const char* taskName, const String& source, const String& target)
{
    const auto copy = [source, target] {
        const String contents = BytesToString(ReadFileBytes(source));
        if (contents.empty())   // also if the file is missing
            return false;
        MakeDirectories(target);
        return ReplaceFile(target, contents);
    };
    if (wait)
        return copy();
    RunDetachedTask(taskName, copy);
    return false;
}

static String PathOnServer(const String& localPath)   // relative to the server's folder
{
    return SaveFilesUploadPath(localPath, "", "SaveFiles");
}

bool ServerInterface::GetFile(bool wait, const String& path)
{
    return IsConnected() && CopyFile(wait, "ServerInterface::GetFile", folder + PathOnServer(path), path);
}

bool ServerInterface::SaveFiles(bool wait, const String& path)
{
    return IsConnected() && CopyFile(wait, "ServerInterface::SaveFiles", path, folder + PathOnServer(path));
}

// Passes the text to `deliver`, or an empty one if there is none. If `wait` is true, this happens on the calling
// thread, and the result says whether there is a text. Otherwise returns false at once, and reads the text in the
// background.
bool ServerInterface::GetText(bool wait, int id, std::function<void(int id, String text)> deliver)
{
    const auto readAndDeliver = [folder = folder, id, deliver = std::move(deliver)] {
        std::optional<String> text;
        if (!folder.empty())
            text = ReadFileInside(folder, "Texts\\" + String(id) + ".txt", MostPageFileBytes);
        deliver(id, text.value_or(""));
        return text.has_value();
    };
    const bool hasServer = !folder.empty();
    if (wait || !hasServer)
        return readAndDeliver();
    RunDetachedTask("ServerInterface::GetText", [readAndDeliver] { readAndDeliver(); });
    return false;
}

}
