#pragma once

#include "foundation/String.h"

namespace osmara {

// Opens a web address in the browser. Everything else is logged and refused, since such texts also come from pages that
// were fetched.
void OpenInShell(const String& address);
bool IsWebAddress(const String& address);   // one that it opens

}
