#include "foundation/WebSearch.h"

#include "foundation/OpenInShell.h"

#include <string_view>

namespace osmara {

static bool IsHexDigit(char c)
{
    return std::string_view("0123456789abcdefABCDEF").find(c) != std::string_view::npos;
}

// Whether an encoded byte such as "%20" begins at this index.
static bool IsEncodedByte(const std::string& text, size_t index)
{
    return text[index] == '%' && index + 2 < text.size() && IsHexDigit(text[index + 1]) && IsHexDigit(text[index + 2]);
}

// Encodes a text for the query of a web address. An encoded byte such as "%20" stays as it is.
static String PercentEncode(const std::string& utf8)
{
    constexpr std::string_view allowedSigns = "-._~";
    String encoded;
    for (size_t i = 0; i < utf8.size(); ++i) {
        const char c = utf8[i];
        const bool isAllowed = IsLetterOrDigit(c) || allowedSigns.find(c) != allowedSigns.npos;
        if (isAllowed || IsEncodedByte(utf8, i))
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
