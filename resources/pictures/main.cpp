#include "Pictures.h"

#include <algorithm>
#include <cstdio>
#include <fstream>

using namespace osmara;

// Draws the program's pictures:   draw_pictures FOLDER
//
// Writes one PNG each, and pictures.S, which embeds them as a table of number, begin and end.
// With --sheet FILE: all of them on one sheet, to look at.
static int DrawSheet(const std::string& file)
{
    std::vector<PictureRow> rows = pictureTable;
    std::stable_sort(rows.begin(), rows.end(),
                     [](const PictureRow& a, const PictureRow& b) { return a.height < b.height; });
    Picture sheet(900, 1060);
    for (int y = 0; y < sheet.Height(); ++y)
        for (int x = 0; x < sheet.Width(); ++x)
            sheet.At(x, y) = glm::dvec4(0.2, 0.2, 0.2, 1);
    int left = 8, top = 8, rowHeight = 0;
    for (const PictureRow& row : rows) {
        Picture picture(row.width, row.height);
        row.draw(picture);
        if (left + row.width > sheet.Width()) {
            left = 8;
            top += rowHeight + 8;
            rowHeight = 0;
        }
        for (int y = 0; y < std::min(row.height, sheet.Height() - top); ++y)
            for (int x = 0; x < row.width; ++x)
                sheet.At(left + x, top + y) = sheet.At(left + x, top + y) * (1 - picture.At(x, y).a) + picture.At(x, y);
        left += row.width + 8;
        rowHeight = std::max(rowHeight, row.height);
    }
    return sheet.Save(file) ? 0 : 1;
}

int main(int argc, char** argv)
{
    const std::string folder = argc > 1 ? argv[1] : "";
    if (folder == "--sheet" && argc > 2)
        return DrawSheet(argv[2]);
    if (folder.empty()) {
        std::fputs("draw_pictures FOLDER | --sheet FILE\n", stderr);
        return 2;
    }

    std::string contents, table;
    for (const PictureRow& row : pictureTable) {
        Picture picture(row.width, row.height);
        row.draw(picture);
        const std::string id = std::to_string(row.id), file = folder + "/" + id + "-" + row.name + ".png";
        if (!picture.Save(file)) {
            std::fprintf(stderr, "Could not write %s\n", file.c_str());
            return 1;
        }
        contents += "begin_" + id + ": .incbin \"" + file + "\"\nend_" + id + ": .byte 0\n";
        table += "  .quad type, " + id + ", begin_" + id + ", end_" + id + "\n";
    }
    std::ofstream source(folder + "/pictures.S");
    source << "  .section .rodata\ntype: .string \"RCDATA\"\n"
           << contents << "  .section .data.rel.ro, \"aw\"\n  .balign 8\n  .globl osmara_pictures\nosmara_pictures:\n"
           << table << "  .quad 0, 0, 0, 0\n  .section .note.GNU-stack, \"\", @progbits\n";
    source.close();
    return source ? 0 : 1;
}
