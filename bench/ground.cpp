#include "bench/Bench.h"

#include "foundation/Log.h"
#include "foundation/Paths.h"
#include "platform/Files.h"
#include "testing/TemporaryFolder.h"

#include <filesystem>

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

static void BenchmarkLog()
{
    StartLog("Bnch");
    const String message(60, 'x');
    constexpr int lines = 5000;
    const double logged = Seconds([&] {
        for (int i = 0; i < lines; ++i)
            Log(message, false);
    });
    const std::string line = "2025-01-31 23:59:59  " + message + "\r\n";
    const double bare = Seconds([&] {
        for (int i = 0; i < lines; ++i) {
            const int file = open("bare.log", O_WRONLY | O_APPEND | O_CREAT, 0666);
            if (write(file, line.data(), line.size()) < 0)
                return;
            close(file);
        }
    });
    Report("Log against open, append and close", logged / bare, 2);

    LocalLog log;
    const auto add = [&log](int count) {
        return Seconds(
            [&] {
                for (int i = 0; i < count; ++i)
                    log.Add("a message", "local.log");
            },
            1);
    };
    add(50);
    const double early = add(100);
    add(9800);
    Report("LocalLog::Add, the 10,000th line against the 100th", add(100) / early, 1.5);
}

static void BenchmarkPaths()
{
    MakeDirectories("Viewer\\Data\\x");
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
    BenchmarkPaths();
}
