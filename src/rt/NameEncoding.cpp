#include "rt/NameEncoding.h"

#include <Poco/TextIterator.h>
#include <Poco/UTF8Encoding.h>

namespace osmara {
namespace {

// Below 0 for bytes that are no UTF-8.
std::vector<int> Decode(const std::string& utf8)
{
    const Poco::UTF8Encoding encoding;
    std::vector<int> characters;
    for (Poco::TextIterator next(utf8, encoding), end(utf8); next != end; ++next)
        characters.push_back(*next);
    return characters;
}

std::string Encode(int character, const String& characterSet)
{
    const bool isControl = character < 0x20 || (character >= 0x7F && character < 0xA0);
    if (character == '\\')
        return "^";
    if (isControl)
        return "?";
    if (characterSet == "ISO_IR 192") {
        unsigned char bytes[4];
        return {bytes, bytes + Poco::UTF8Encoding().convert(character, bytes, sizeof bytes)};
    }
    const bool isLatin1 = characterSet.starts_with("ISO_IR 100") || characterSet.starts_with("ISO 2022 IR 100");
    return {character < (isLatin1 ? 0x100 : 0x80) ? char(character) : '?'};
}

}

std::string NameAsUtf8(const String& name)
{
    for (const int character : Decode(name))
        if (character < 0)
            return ToUtf8(name);
    return name;
}

std::string NameAsDicom(const String& name, const String& characterSet)
{
    constexpr size_t longest = 64;
    std::string text;
    for (const int character : Decode(NameAsUtf8(name))) {
        const std::string bytes = Encode(character, characterSet);
        if (text.size() + bytes.size() > longest)
            break;
        text += bytes;
    }
    return text;
}

}
