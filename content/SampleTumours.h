#pragma once

#include "Structures.h"

#include <vector>

namespace osmara::content {

// The numbers of the cell types in the viewer's file begin with 1.
enum CellType { Adenocarcinoma = 1, SquamousCellCarcinoma, Glioma, Meningioma, ClearCellCarcinoma, Sarcoma };
constexpr struct {
    CellType type;
    const char* name;
} cellTypes[] = {
    {Adenocarcinoma, "Adenocarcinoma"}, {SquamousCellCarcinoma, "Squamous cell carcinoma"}, {Glioma, "Glioma"},
    {Meningioma, "Meningioma"},         {ClearCellCarcinoma, "Clear cell carcinoma"},       {Sarcoma, "Sarcoma"}};

enum TumourSide { LeftOrRight, Midline, Anywhere };

// Where a tumour can be, and which structures matter for it.
struct TumourSite {
    Area area;
    const char* name;
    TumourSide side;
    std::vector<CellType> cells;
    const char* target;
    std::vector<const char*> neighbours;
};
const std::vector<TumourSite>& TumourSites();

}
