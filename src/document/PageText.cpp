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

void PageText::Receive(int uid, String text)
{
    {
        MutexLock guard(lock);
        if (uid != currentUid)
            return;
        undeliveredText = std::move(text);
    }
    signal.Release();
}

void PageText::Run()
{
    for (;;) {
        signal.Wait();
        std::optional<String> text;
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
