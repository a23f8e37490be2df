#include "foundation/OpenInShell.h"

#include "foundation/Log.h"
#include "platform/Process.h"

#include <algorithm>

namespace osmara {

bool IsWebAddress(const String& address)
{
    const String lower = address.ToLower();
    const bool isWeb = lower.starts_with("http://") || lower.starts_with("https://");
    const bool isPlain = std::ranges::none_of(address, [](unsigned char byte) { return byte <= ' ' || byte == 127; });
    return isWeb && isPlain;
}

void OpenInShell(const String& address)
{
    if (!IsWebAddress(address))
        Log("Not a web address, so it is not opened: " + address);
    else if (!OpenAddress(ToUtf8(address)))
        Log("No program was found to open " + address);
}

}
