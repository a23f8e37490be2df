#pragma once

#include "foundation/String.h"

namespace osmara {

// Inside the program lines end with a line feed, on the clipboard with carriage return and line feed.
String GetClipboardText();                   // main thread; empty without a text, and for one of more than 1 MiB
void SetClipboardText(const String& text);   // any thread
// Main thread. Puts another text, or none, in the place of one that was set before; what somebody has copied since
// stays.
void ReplaceClipboardText(const String& former, const String& text);

}
