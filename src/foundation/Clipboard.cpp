#include "foundation/Clipboard.h"

#include "foundation/Log.h"
#include "platform/Clipboard.h"

namespace osmara {

String GetClipboardText()
{
    const String text = FromUtf8(ReadClipboard());
    if (text.size() > 1 << 20) {
        Log("Too much data on the clipboard!!!");
        return {};
    }
    return text.RemoveAll("\r");
}

static std::string WithClipboardLineEnds(const String& text)
{
    return ToUtf8(text.RemoveAll("\r").ReplaceAll("\n", "\r\n"));
}

void SetClipboardText(const String& text)
{
    WriteClipboard(WithClipboardLineEnds(text));
}

void ReplaceClipboardText(const String& former, const String& text)
{
    ReplaceOnClipboard(WithClipboardLineEnds(former), WithClipboardLineEnds(text));
}

}
