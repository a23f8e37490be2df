#include "foundation/OpenInShell.h"

#include "foundation/Log.h"
#include "platform/Process.h"

#include <algorithm>

namespace osmara {

// Addresses may come from a downloaded page, so those with blanks or control characters are refused, too.
bool IsWebAddress(const String& address)
{
    const String lower = address.ToLower();
    const bool isWeb = lower.starts_with("http://") || lower.starts_with("https://");
    constexpr unsigned char deleteCharacter = 127;
    const auto isBlankOrControl = [](unsigned char byte) { return byte <= ' ' || byte == deleteCharacter; };
    return isWeb && std::ranges::none_of(address, isBlankOrControl);
}

// Opens a web address in the browser. All other texts are refused and logged.
void OpenInShell(const String& address)
{
    if (!IsWebAddress(address))
        Log("Not a web address, so it is not opened: " + address);
    else if (!OpenAddress(ToUtf8(address)))
        Log("No program was found to open " + address);
}

}
