#pragma once

#include "foundation/String.h"

namespace osmara {

// Inside the program lines end with a line feed, on the clipboard with carriage return and line feed.
String GetClipboardText();                   // main thread; empty if there is no text, or more than 1 MiB
void SetClipboardText(const String& text);   // any thread
// Replaces `former` by `text`, unless something else has been copied since the program wrote `former`. Main thread.
void ReplaceClipboardText(const String& former, const String& text);

}
