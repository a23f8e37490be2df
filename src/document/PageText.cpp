#include "document/PageText.h"

#include "foundation/Thread.h"

#include <chrono>
#include <utility>

namespace osmara {

PageText::PageText(std::function<void(int, String)> deliver) : deliver(std::move(deliver))
{
    thread = StartThread([this] { Run(); });
}

PageText::~PageText()
{
    constexpr int timeoutMs = 0;
    Stop(timeoutMs);
    thread.wait();   // the thread uses this object
}

// Asks the thread to end, and waits for it, but no longer than this time. Returns whether it has ended.
bool PageText::Stop(int milliseconds)
{
    {
        MutexLock guard(lock);
        ending = true;
    }
    wakeThread.Release();
    return thread.wait_for(std::chrono::milliseconds(milliseconds)) == std::future_status::ready;
}

// Texts of other entries are ignored from now on, even if one was already waiting for its delivery.
void PageText::SetCurrent(std::optional<int> uid)
{
    MutexLock guard(lock);
    currentUid = uid;
    undeliveredText.reset();
}

bool PageText::IsCurrent(int uid) const
{
    MutexLock guard(lock);
    return currentUid == uid;
}

// Has the thread deliver the text, unless the user has opened another page since it was requested.
void PageText::Receive(int uid, String text)
{
    {
        MutexLock guard(lock);
        if (uid != currentUid)
            return;
        undeliveredText = std::move(text);
    }
    wakeThread.Release();
}

// The thread's function. Delivers each text that arrives, until Stop is called.
void PageText::Run()
{
    for (;;) {
        wakeThread.Wait();
        std::optional<String> text;   // stays empty if the user has opened another page in the meantime
        int uid = 0;
        {
            MutexLock guard(lock);
            if (ending)
                return;
            text.swap(undeliveredText);
            uid = currentUid.value_or(0);
        }
        if (text)
            deliver(uid, text->empty() ? NoPage : ToPlainText(*text));
    }
}

String PageText::ToPlainText(const String& text)
{
    return text.ReplaceAll("\t\t\t", "\t").ReplaceAll("<br>", "\n").ReplaceAll("<BR>", "\n");
}

}
