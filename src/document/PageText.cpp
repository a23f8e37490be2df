#include "document/PageText.h"

#include "foundation/Thread.h"

#include <chrono>
#include <utility>

namespace osmara {

PageText::PageText(std::function<void(String)> deliver) : deliver(std::move(deliver))
{
    thread = StartThread([this] { Run(); });
}

PageText::~PageText()
{
    Stop(0);
    thread.wait();
}

bool PageText::Stop(int milliseconds)
{
    {
        MutexLock guard(lock);
        ending = true;
    }
    signal.Release();
    return thread.wait_for(std::chrono::milliseconds(milliseconds)) == std::future_status::ready;
}

bool PageText::SetCurrent(int uid)
{
    MutexLock guard(lock);
    if (uid == currentUid)
        return false;
    currentUid = uid;
    waiting.clear();
    return true;
}

void PageText::Receive(int uid, String text)
{
    {
        MutexLock guard(lock);
        if (uid != currentUid)
            return;
        waiting = std::move(text);
    }
    signal.Release();
}

void PageText::Run()
{
    for (;;) {
        signal.Wait();
        String text;
        {
            MutexLock guard(lock);
            if (ending)
                return;
            text.swap(waiting);
        }
        if (!text.empty())
            deliver(ToPlainText(text));
    }
}

String PageText::ToPlainText(const String& text)
{
    return text.ReplaceAll("\t\t\t", "\t").ReplaceAll("<br>", "\n").ReplaceAll("<BR>", "\n");
}

}
