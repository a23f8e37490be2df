#include "vr/kit/FontLibrary.h"

#include "foundation/SharedInstance.h"
#include "gl/text/Font.h"

namespace osmara {

std::shared_ptr<FontLibrary> FontLibrary::Instance()
{
    return SharedInstance<FontLibrary>();
}

// `faces` are typefaces to try in turn, separated by "^". A tab is `tabCharacters` characters wide. Pass the same width
// in all calls for a typeface and size, because they share the font of the first call. If loading fails, the next call
// tries again.
std::shared_ptr<Font> FontLibrary::GetFont(const String& faces, int pixelSize, int tabCharacters)
{
    const String facesAndSize = faces + pixelSize;
    const MutexLock guard(lock);
    if (const auto known = fonts.find(facesAndSize); known != fonts.end())
        return known->second;

    const auto font = std::make_shared<Font>();
    const int smallestTabGap = tabCharacters / 4;   // in characters
    if (font->Load(faces, pixelSize, tabCharacters, smallestTabGap))
        fonts[facesAndSize] = font;
    return font;
}

}
