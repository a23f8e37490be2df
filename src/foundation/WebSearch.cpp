#include "foundation/WebSearch.h"

#include "foundation/OpenInShell.h"

#include <string_view>

namespace osmara {

static bool IsHexDigit(char c)
{
    return std::string_view("0123456789abcdefABCDEF").find(c) != std::string_view::npos;
}

// Encodes a text for the query of a web address. An encoded byte such as "%20" stays as it is.
static String PercentEncode(const std::string& utf8)
{
    String encoded;
    for (size_t i = 0; i < utf8.size(); ++i) {
        const char c = utf8[i];
        const bool beginsEncodedByte =
            c == '%' && i + 2 < utf8.size() && IsHexDigit(utf8[i + 1]) && IsHexDigit(utf8[i + 2]);
        const bool isAllowed = IsLetterOrDigit(c) || std::string_view("-._~").find(c) != std::string_view::npos;
        if (beginsEncodedByte || isAllowed)
            encoded += c;
        else
            encoded += String::Format("%%%02X", static_cast<unsigned char>(c));
    }
    return encoded;
}

String GetSearchAddress(const WebService& service, const String& name)
{
    return String("http://") + service.host + service.query + PercentEncode(ToUtf8(name));
}

void SearchWeb(const WebService& service, const String& name)
{
    OpenInShell(GetSearchAddress(service, name));
}

}
