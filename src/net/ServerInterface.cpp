#include "net/ServerInterface.h"

#include "foundation/ConfinedFile.h"
#include "foundation/FileReplacement.h"
#include "foundation/Paths.h"
#include "foundation/Thread.h"
#include "gui/tasks/Workers.h"
#include "knowledge/Page.h"

#include <filesystem>

namespace osmara {

static String FirstLine(const String& path)
{
    const std::vector<String> lines = BytesToString(ReadFileBytes(path)).Split('\n');
    return lines.empty() ? String() : lines.front().Trim('\r').Trim();
}

ServerInterface::ServerInterface()
{
    folder = FromNativePath(FirstLine(BaseDirectory + "\\servers.cfg"));
    if (!folder.empty() && folder.back() != '\\')
        folder += '\\';
}

ServerInterface::~ServerInterface() = default;

int ServerInterface::ServerCount() const
{
    return folder.empty() ? 0 : 1;
}

bool ServerInterface::Connect(bool wait)
{
    if (folder.empty())
        return false;
    // A folder on another machine may take long to answer.
    const auto look = [path = NativePath(folder), result = connected] {
        std::error_code error;
        *result = std::filesystem::is_directory(path, error);
    };
    if (!wait) {
        // This is called four times a minute. RunDetachedTask would write to the log and draw a frame each time.
        StartThread(look);
        return false;
    }
    look();
    return IsConnected();
}

bool ServerInterface::KeepAlive(bool wait)
{
    return Connect(wait);
}

static bool Copy(bool wait, const char* taskName, const String& from, const String& to)
{
    const auto copy = [from, to] {
        const String contents = BytesToString(ReadFileBytes(from));
        if (contents.empty())
            return false;
        MakeDirectories(to);
        return ReplaceFile(to, contents);
    };
    if (wait)
        return copy();
    RunDetachedTask(taskName, copy);
    return false;
}

bool ServerInterface::GetFile(bool wait, const String& path)
{
    return IsConnected() &&
           Copy(wait, "ServerInterface::GetFile", folder + SaveFilesUploadPath(path, "", "SaveFiles"), path);
}

bool ServerInterface::SaveFiles(bool wait, const String& path)
{
    return IsConnected() &&
           Copy(wait, "ServerInterface::SaveFiles", path, folder + SaveFilesUploadPath(path, "", "SaveFiles"));
}

bool ServerInterface::GetText(bool wait, int id, std::function<void(int id, String text)> deliver)
{
    const auto fetch = [folder = folder, id, deliver = std::move(deliver)] {
        const auto text =
            folder.empty() ? std::nullopt : ReadFileInside(folder, "Texts\\" + String(id) + ".txt", MostPageFileBytes);
        deliver(id, text.value_or(""));
        return text.has_value();
    };
    if (wait || folder.empty())
        return fetch();
    RunDetachedTask("ServerInterface::GetText", [fetch] { fetch(); });
    return false;
}

}
