#include "foundation/Clipboard.h"

#include "foundation/Log.h"
#include "platform/Clipboard.h"

namespace osmara {

// Main thread only. Lines end with a line feed. The result is empty if the clipboard contains no text, or too much.
String GetClipboardText()
{
    constexpr size_t maxBytes = 1 << 20;
    const String text = FromUtf8(ReadClipboard());
    if (text.size() > maxBytes) {
        Log("Too much data on the clipboard!!!");
        return {};
    }
    return text.RemoveAll("\r");
}

// On the clipboard, lines end with a carriage return and a line feed.
static std::string ToClipboardFormat(const String& text)
{
    return ToUtf8(text.RemoveAll("\r").ReplaceAll("\n", "\r\n"));
}

void SetClipboardText(const String& text)
{
    WriteClipboard(ToClipboardFormat(text));
}

void ReplaceClipboardText(const String& former, const String& text)
{
    ReplaceOnClipboard(ToClipboardFormat(former), ToClipboardFormat(text));
}

}
