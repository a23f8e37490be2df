#pragma once

#include "foundation/String.h"

#include <glm/mat4x4.hpp>
#include <glm/vec4.hpp>

#include <optional>
#include <vector>

namespace osmara {

// How the template lies on a scan, as one text: template, view, the set of all scans, the first scan, and its window.
// A text may end after any of them.
struct Alignment {
    struct Template {
        glm::dvec4 translate{0};
        glm::dmat4 rotate{1};
        glm::dvec4 scale{0};
    };
    struct View {
        glm::dvec4 translate{0};
        glm::dmat4 rotate{1};
        double scale = 0;
        glm::dmat4 orientation{1};   // is written, and never read
    };
    struct Global {
        glm::dvec4 translate{0};
        glm::dmat4 rotate{1};
        glm::dvec4 scale{0};
        glm::dmat4 fixed{1};
    };
    struct Local : Global {
        glm::dvec4 origin{0};
    };
    struct Registered {   // a further scan that was laid on the first by hand
        String name, hash;
        glm::dvec4 translate{0};
        glm::dmat4 rotate{1};
    };
    struct Thresholds {
        float minimum = 0, maximum = 0;   // the window
        float threshold = 0;
    };

    std::optional<Template> bodyArea;
    std::optional<View> view;
    std::optional<Global> global;
    std::optional<Local> local;
    std::vector<Registered> registered;
    std::optional<Thresholds> thresholds;
    String scanHash;   // tells scans of one name apart; empty in older texts

    static Alignment Read(const String& text);   // up to the first part that is missing
    String Write() const;
};

String JoinNumbers(const double* values, int count, char separator);
glm::dvec4 TextToVector(const String& text);   // 0 for what is no number
glm::dmat4 TextToMatrix(const String& text);   // the identity unless the text holds a matrix that can be inverted

}
