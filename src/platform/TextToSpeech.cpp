#include "platform/TextToSpeech.h"

#include "platform/ChildProgram.h"

#include <csignal>
#include <cstdio>
#include <sys/wait.h>
#include <unistd.h>

namespace osmara {

// Returns the text as an open file without a name, or null if that can't be written. A pipe would block if the speech
// program is slow, and raise a signal if it has ended.
static FILE* WriteTemporaryFile(const std::string& text)
{
    FILE* const file = std::tmpfile();
    if (!file)
        return nullptr;
    const bool isWritten = std::fwrite(text.data(), 1, text.size(), file) == text.size() && std::fflush(file) == 0;
    if (!isWritten) {
        std::fclose(file);
        return nullptr;
    }
    std::rewind(file);
    return file;
}

TextToSpeech& TextToSpeech::Get()
{
    static TextToSpeech speech;
    return speech;
}

TextToSpeech::~TextToSpeech()
{
    Stop();
}

// Stops the previous text, and returns while the new one is being spoken. An empty text only stops the previous one.
void TextToSpeech::Speak(const std::string& utf8Text)
{
    std::lock_guard guard(commandLock);
    StopSpeechProgram();
    FILE* const input = utf8Text.empty() ? nullptr : WriteTemporaryFile(utf8Text);
    if (!input)
        return;
    // -m: markup, -b 1: UTF-8
    process = ChildProgram{.words = {program, "-m", "-b", "1", "--stdin"}, .input = fileno(input)}.Start();
    std::fclose(input);   // the speech program has its own descriptor
    if (process == 0)
        return;

    processWatcher = std::thread([this, id = process] {
        // After waitpid, the system may give the same id to another process, which StopSpeechProgram must not end. So
        // first wait without releasing the id, and then release it under the lock.
        siginfo_t info;
        waitid(P_PID, id, &info, WEXITED | WNOWAIT);
        std::lock_guard processGuard(processLock);
        constexpr int noOptions = 0;
        waitpid(id, nullptr, noOptions);
        process = 0;
    });
}

void TextToSpeech::Stop()
{
    std::lock_guard guard(commandLock);
    StopSpeechProgram();
}

// Returns when the program has ended, and `process` is 0. The caller must hold `commandLock`.
void TextToSpeech::StopSpeechProgram()
{
    {
        std::lock_guard guard(processLock);
        if (process)
            kill(process, SIGKILL);
    }
    if (processWatcher.joinable())
        processWatcher.join();
}

}
