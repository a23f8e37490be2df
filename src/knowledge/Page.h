#pragma once

#include "foundation/String.h"

#include <memory>
#include <vector>

namespace osmara {

class GLTexture;

// The language of information pages. Each line is one block, by the first of these marks that it holds; what stands
// beside a mark is dropped:
//     <{42, caption}>  or  <{42}>         a link to a structure
//     <[{https://address, caption}]>      a link to the web
//     <([Viewer\picture.png])>            a picture below the program's folder
//     <HR>                                a rule
// Others write the pages: trust nothing in them.
struct PageBlock {
    enum Kind { Text, Link, WebLink, Picture, Rule };
    Kind kind = Text;
    String text{};     // the line without its break, or a link's caption as it was written
    int32_t id = 0;    // of a link's structure
    String target{};   // a web link's address, for OpenInShell; a picture's name, for LoadPagePicture
};

inline constexpr size_t MostPageBytes = 4 << 20, MostPageLines = 20000;
// Of a file no more is needed to fill a page, and to see that it goes on: four bytes may stand for one.
inline constexpr size_t MostPageFileBytes = 4 * (MostPageBytes + 1);

// A longer page ends with a line which says that it was cut. Any thread.
std::vector<PageBlock> ParsePage(const String& text);

// What the pictures of one page may still take. Once either is spent, no further file is opened.
struct PagePictureBudget {
    PagePictureBudget();
    int64_t pixels, fileBytes;
};

// Decodes on the calling thread, which needs no context. Null, with a line in the log, for what is no regular file
// inside the program's folder, no picture, or too large.
std::shared_ptr<GLTexture> LoadPagePicture(const String& name, PagePictureBudget& budget);

}
