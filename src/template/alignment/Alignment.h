#pragma once

#include "foundation/String.h"
#include "template/alignment/TemplatePlacement.h"

#include <optional>

namespace osmara {

class BasicVolumeTexture;

// How an examination and the template of a body area lie on one another, and how somebody has looked at both; as one
// text.
struct Alignment {
    TemplatePlacement bodyArea;       // with the views
    glm::dmat4 sceneFromPatient{1};   // from the millimetres of the examination, which keep their length
    glm::dvec3 originInPatient{0};    // to which a right click takes the scans back
    bool isAligned = true;            // or nobody has laid the two on one another, or a hand has taken that back

    glm::dmat4 PatientFromTemplate(const glm::dvec3& extentMm) const;

    static Alignment Unaligned(const BasicVolumeTexture& scan);   // its first corner lies on the template's
    static std::optional<Alignment> Read(const String& text);     // nothing unless the text holds a whole one
    String Write() const;
};

String MatrixToText(const glm::dmat4& matrix);
glm::dvec4 TextToVector(const String& text);   // 0 for what is no number
glm::dmat4 TextToMatrix(const String& text);   // the identity unless the text holds a matrix that can be inverted
bool IsAsWritten(const glm::dmat4& written, const glm::dmat4& matrix);   // but for what a text leaves out
// Whether both take a box of 1 x 1 x 1 to the same place. Images come back with their numbers rounded otherwise, from
// an archive, a sender or a cache, and a hair's breadth is no repair.
bool IsSamePlace(const glm::dmat4& one, const glm::dmat4& other, double hairMm = 0.2);

}
