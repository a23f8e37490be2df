#pragma once

#include "knowledge/TumorStages.h"

#include <array>

namespace osmara {

// What the user has said of a tumour. Each choice narrows what the later ones offer.
struct TumorChoices {
    enum Sex { Either, Male, Female };
    enum Question { Side, CellType, T, N, QuestionCount };
    static constexpr const char* Placeholder = "-";   // the answer where the records have no text

    Sex sex = Either;
    int bodyArea = -1;
    String site;
    std::array<String, QuestionCount> answers;   // empty while one is open

    void Answer(int question, const String& answer);   // opens the later ones again
    int GetSide() const;                               // 0 left, 1 right, 2 midline, -1 none
};

// What follows from the choices.
struct TumorStaging {
    TumorStaging(const TumorStageTable& table, const TumorChoices& made);

    TumorChoices choices;            // with the answers to which there is no alternative
    std::vector<TumorStage> sites;   // the first record of each, by name
    struct Offer {
        std::vector<String> items;
        bool enabled = false;
    };
    std::array<Offer, TumorChoices::QuestionCount> offers;
    int riskKey = -1, targetId = 1;   // of the first record that fits all choices; so without one
};

}
