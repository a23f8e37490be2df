#include "platform/Fonts.h"

#include "platform/Files.h"

namespace osmara {

// Each typeface gets the first of its files that is installed, and is left out if there is none.
std::vector<FontEntry> FontTable()
{
    static const std::string fonts = "/usr/share/fonts/truetype/";
    static const struct {
        const char* name;
        const char* files[2];
    } faces[] = {
        {"Arial", {"liberation/LiberationSans-Regular.ttf", "dejavu/DejaVuSans.ttf"}},
        {"Arial Bold", {"liberation/LiberationSans-Bold.ttf", "dejavu/DejaVuSans-Bold.ttf"}},
        {"Helvetica", {"liberation/LiberationSans-Regular.ttf", "dejavu/DejaVuSans.ttf"}},
        {"Verdana", {"dejavu/DejaVuSans.ttf", "liberation/LiberationSans-Regular.ttf"}},
        {"Consolas", {"liberation/LiberationMono-Regular.ttf", "dejavu/DejaVuSansMono.ttf"}},
        {"Courier New", {"liberation/LiberationMono-Regular.ttf", "dejavu/DejaVuSansMono.ttf"}},
        {"Courier", {"liberation/LiberationMono-Regular.ttf", "dejavu/DejaVuSansMono.ttf"}},
    };

    std::vector<FontEntry> table;
    for (const auto& face : faces)
        for (const char* file : face.files)
            if (SizeOfReadableFile(fonts + file)) {
                table.push_back({face.name, fonts + file});
                break;
            }
    return table;
}

}
