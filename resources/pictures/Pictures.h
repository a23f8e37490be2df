#pragma once

#include "Picture.h"

namespace osmara {

// Every picture of the program: the number that the code asks for, its size, and what is on it. To add one, add a row.
struct PictureRow {
    int id;
    const char* name;
    int width, height;
    void (*draw)(Picture&);
};
extern const std::vector<PictureRow> pictureTable;

}
