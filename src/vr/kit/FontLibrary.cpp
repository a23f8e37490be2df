#include "vr/kit/FontLibrary.h"

#include "foundation/SharedInstance.h"
#include "gl/text/Font.h"

namespace osmara {

std::shared_ptr<FontLibrary> FontLibrary::Instance()
{
    return SharedInstance<FontLibrary>();
}

std::shared_ptr<Font> FontLibrary::GetFont(const String& faces, int pixelSize, int tabCharacters)
{
    const String key = faces + pixelSize;
    const MutexLock guard(lock);
    if (const auto known = fonts.find(key); known != fonts.end())
        return known->second;
    const auto font = std::make_shared<Font>();
    if (font->Load(faces, pixelSize, tabCharacters, tabCharacters / 4))
        fonts[key] = font;
    return font;
}

}
