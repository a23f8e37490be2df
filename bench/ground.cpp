#include "bench/Bench.h"

#include "foundation/Log.h"
#include "foundation/Paths.h"
#include "platform/Files.h"
#include "testing/TemporaryFolder.h"

#include <filesystem>
#include <stdexcept>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace osmara;

constexpr size_t mebibyte = 1 << 20;

// Returns how much longer the function takes if its text is eight times as long.
template <class Function>
static double Growth(Function function)
{
    String small, large;
    while (small.size() < mebibyte)
        small.append("line\n");
    for (int i = 0; i < 8; ++i)
        large.append(small);
    return Seconds([&] { function(large); }) / Seconds([&] { function(small); });
}

static void BenchmarkText()
{
    Report("ReplaceAll, 8 MiB against 1 MiB", Growth([](const String& text) { text.ReplaceAll("\n", "\r\n"); }), 12);
    Report("RemoveAll, 8 MiB against 1 MiB", Growth([](const String& text) { text.RemoveAll("\n"); }), 12);
}

// Appends the line to a file as simply as possible.
static void AppendLine(const std::string& line)
{
    const int file = open("bare.log", O_WRONLY | O_APPEND | O_CREAT, 0666);
    if (write(file, line.data(), line.size()) < 0)
        throw std::runtime_error("the log cannot be written");
    close(file);
}

static void BenchmarkLog()
{
    StartLog("Bnch");
    const String message(60, 'x');
    const std::string line = "2025-01-31 23:59:59  " + message + "\r\n";   // what Log writes for the message
    constexpr int lines = 5000;
    const double logged = Seconds([&] {
        for (int i = 0; i < lines; ++i)
            Log(message, false);
    });
    const double appended = Seconds([&] {
        for (int i = 0; i < lines; ++i)
            AppendLine(line);
    });
    Report("Log against open, append and close", logged / appended, 2);
}

static double SecondsToAdd(int lines, LocalLog& log)
{
    const auto add = [&] {
        for (int i = 0; i < lines; ++i)
            log.Add("a message", "local.log");
    };
    return Seconds(add, 1);
}

// Checks that a LocalLog doesn't get slower while it grows.
static void BenchmarkLocalLog()
{
    LocalLog log;
    SecondsToAdd(50, log);
    const double early = SecondsToAdd(100, log);   // lines 51 to 150
    SecondsToAdd(9800, log);
    Report("LocalLog::Add, the 10,000th line against the 100th", SecondsToAdd(100, log) / early, 1.5);
}

// NativePath finds a file whatever the case of its name. Measures the usual case, in which the name is exact.
static void BenchmarkPaths()
{
    MakeDirectories("Viewer\\Data\\");
    AppendToFile("Viewer/Data/Elements.tss", "x");
    constexpr int calls = 20000;
    const double resolved = Seconds([] {
        for (int i = 0; i < calls; ++i)
            NativePath("Viewer\\Data\\Elements.tss");
    });
    const double bare = Seconds([] {
        struct stat status;
        for (int i = 0; i < calls; ++i)
            stat("Viewer/Data/Elements.tss", &status);
    });
    Report("NativePath of an exact path against stat", resolved / bare, 3);
}

int main()
{
    const TemporaryFolder folder;
    std::filesystem::current_path(folder.Path());
    BenchmarkText();
    BenchmarkLog();
    BenchmarkLocalLog();
    BenchmarkPaths();
}
