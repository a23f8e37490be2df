#pragma once

#include "foundation/String.h"

namespace osmara {

// The texts of a DICOM file are written in its Specific Character Set, of which it may name several.
//
// Inside the program such a text is in the program's own letters where these suffice, and else in UTF-8: so different
// names stay different. ForDisplay shows it.
String FromCharacterSet(const String& bytes, const String& characterSet);   // "?" for what no such set has

// A patient's name may follow in other characters: "YAMADA^TARO=..=..". Where the first is readable, those that no form
// can show are left out.
String NameForDisplay(const String& name);

bool IsPlainText(const String& bytes);   // the same in every set

// The nearest letter for one that the set lacks, else "?"; "^" for "\", which would part two values. At most as many
// bytes as told.
std::string ToCharacterSet(const String& text, const String& characterSet, size_t mostBytes = std::string::npos);

}
