#pragma once

#include "foundation/String.h"
#include "template/TemplatePlacement.h"
#include "volume/VolumePlacement.h"

#include <map>
#include <optional>

namespace osmara {

// How a scan and the templates of the body areas lie on one another, as one text.
struct Alignment {
    // What each body area has for itself. A text may end after any part, and the rest is then as it begins.
    struct Area {
        TemplatePlacement bodyArea;             // with the views
        std::optional<VolumePlacement> scans;   // their set; its origin is not told
        String hand;   // whose gesture laid it; empty where somebody only looked, and the template lies where it began
        String person = {};   // of an examination: whose that is, as the scans' marks have it
    };
    // And what they share: the scan itself, as it stands in the set, and the directions of its images. The scanner's
    // matrix is the one that it came with; older files lack it.
    struct Local {
        VolumePlacement place;
        glm::dmat4 directions{1};
        std::optional<glm::dmat4> scanner;
    };
    struct Thresholds {
        float minimum = 0, maximum = 0;   // the window
        float threshold = 0;

        bool operator==(const Thresholds&) const = default;
    };

    std::map<int, Area> areas;   // by the body area's number; that of older files, which do not tell it, is AnyArea
    static constexpr int AnyArea = 0;
    const Area* Find(int bodyArea) const;   // null when the scan was never aligned there

    std::optional<Local> local;
    std::optional<Thresholds> thresholds;
    String scanHash;   // tells scans of one name apart; empty in older texts

    static Alignment Read(const String& text);   // of each area up to the first part that is missing
    String Write(int firstArea) const;           // that one stands where older files have their only one
};

String JoinNumbers(const double* values, int count, char separator);
String MatrixToText(const glm::dmat4& matrix);
glm::dvec4 TextToVector(const String& text);   // 0 for what is no number
glm::dmat4 TextToMatrix(const String& text);   // the identity unless the text holds a matrix that can be inverted
bool IsAsWritten(const glm::dmat4& written, const glm::dmat4& matrix);   // but for what a text leaves out
// Whether two matrices take a box of 1 x 1 x 1 to the same place, in millimetres. Images come back with their numbers
// rounded otherwise, from an archive, a sender or a cache, and a hair's breadth is no repair.
bool IsSamePlace(const glm::dmat4& one, const glm::dmat4& other);

}
