#include "vr/kit/FontLibrary.h"

#include "foundation/SharedInstance.h"
#include "gl/text/Font.h"

namespace osmara {

std::shared_ptr<FontLibrary> FontLibrary::Instance()
{
    return SharedInstance<FontLibrary>();
}

// `faces` are typefaces to try in turn, separated by "^". A tab is `tabCharacters` characters wide; callers that share
// a typeface and a size must agree on that.
std::shared_ptr<Font> FontLibrary::GetFont(const String& faces, int pixelSize, int tabCharacters)
{
    const String key = faces + pixelSize;
    const MutexLock guard(lock);
    if (const auto known = fonts.find(key); known != fonts.end())
        return known->second;

    const auto font = std::make_shared<Font>();
    const int gapCharacters = tabCharacters / 4;   // the smallest gap that a tab leaves
    if (font->Load(faces, pixelSize, tabCharacters, gapCharacters))
        fonts[key] = font;
    return font;
}

}
