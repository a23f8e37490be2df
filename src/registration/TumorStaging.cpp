#include "registration/TumorStaging.h"

#include <algorithm>
#include <ranges>

namespace osmara {
namespace {

using enum TumorChoices::Question;
using TumorRecords = std::vector<const TumorStage*>;

bool IsForPatient(const TumorStage& record, const TumorChoices& choices)
{
    const bool fitsSex = (choices.sex != TumorChoices::Male || record.forMale) &&
                         (choices.sex != TumorChoices::Female || record.forFemale);
    return record.bodyArea == choices.bodyArea && fitsSex;
}

TumorRecords FindRecordsForPatient(const TumorStageTable& table, const TumorChoices& choices)
{
    TumorRecords records;
    for (const TumorStage& record : table | std::views::values)
        if (IsForPatient(record, choices))
            records.push_back(&record);
    return records;
}

// The record's cell type, T stage or N stage as text; empty if the record has none.
String GetRecordedAnswer(const TumorStage& record, int question)
{
    return question == CellType ? CellTypeName(record.cellType) : question == T ? record.tStage : record.nStage;
}

// The answers that the user may choose for this record.
std::vector<String> GetPossibleAnswers(const TumorStage& record, int question)
{
    std::vector<String> answers;
    if (question == Side) {
        if (record.canBeLateral)
            answers = {"Right", "Left"};
        if (record.canBeInMidline)
            answers.emplace_back("Midline");
    } else if (const String recorded = GetRecordedAnswer(record, question); !recorded.empty()) {
        answers.push_back(recorded);
    }
    return answers;
}

// Whether the record is still possible after this answer. The sides "Left" and "Right" exclude no record.
bool IsPossibleAfter(const TumorStage& record, int question, const String& answer)
{
    if (question == Side)
        return answer != "Midline" || record.canBeInMidline == 1;
    const String recorded = GetRecordedAnswer(record, question);
    const bool isPlaceholderForNone = recorded.empty() && answer == TumorChoices::Placeholder;
    return recorded == answer || isPlaceholderForNone;
}

// Lists each possible answer once, in alphabetical order. If there is none, lists only the placeholder, except for the
// side, whose list then stays empty.
std::vector<String> ListPossibleAnswers(const TumorRecords& records, int question)
{
    std::vector<String> answers;
    for (const TumorStage* record : records)
        for (const String& answer : GetPossibleAnswers(*record, question)) {
            const bool isListed = std::ranges::find(answers, answer) != answers.end();
            if (!isListed)
                answers.push_back(answer);
        }
    std::ranges::stable_sort(answers, [](const String& a, const String& b) { return a.ToLower() < b.ToLower(); });
    if (answers.empty() && question != Side)
        answers.push_back(TumorChoices::Placeholder);
    return answers;
}

// The only possible answer needs no choice by the user. Returns an empty text if the user's answer is not possible, as
// after a change of an earlier answer.
String FindValidAnswer(const std::vector<String>& possibleAnswers, const String& usersAnswer)
{
    if (possibleAnswers.size() == 1)
        return possibleAnswers.front();
    const bool isPossible = std::ranges::find(possibleAnswers, usersAnswer) != possibleAnswers.end();
    return isPossible ? usersAnswer : String();
}

void RemoveImpossible(TumorRecords& records, int question, const String& answer)
{
    std::erase_if(records, [&](const TumorStage* record) { return !IsPossibleAfter(*record, question, answer); });
}

// Returns the first record of each site, sorted by the sites' names.
std::vector<TumorStage> ListSites(const TumorRecords& records)
{
    std::vector<TumorStage> sites;
    for (const TumorStage* record : records) {
        const bool isSiteListed = std::ranges::find(sites, record->site, &TumorStage::site) != sites.end();
        if (!isSiteListed)
            sites.push_back(*record);
    }
    std::sort(sites.begin(), sites.end(), [](const TumorStage& a, const TumorStage& b) { return a.site < b.site; });
    return sites;
}

// Returns the first record that fits all answers, or null. The answer about the side has limited the records already.
// A record with a text for an unanswered question doesn't fit.
const TumorStage* FindChosenRecord(const TumorRecords& records, const TumorChoices& choices)
{
    const auto fitsAllAnswers = [&](const TumorStage* record) {
        return std::ranges::all_of(std::array{CellType, T, N}, [&](int question) {
            return IsPossibleAfter(*record, question, choices.answers[question]);
        });
    };
    const auto match = std::ranges::find_if(records, fitsAllAnswers);
    return match == records.end() ? nullptr : *match;
}

}

void TumorChoices::Answer(int question, const String& answer)
{
    std::fill(answers.begin() + question, answers.end(), String());
    answers[question] = answer;
}

int TumorChoices::GetSide() const
{
    return answers[Side] == "Left" ? 0 : answers[Side] == "Right" ? 1 : answers[Side] == "Midline" ? 2 : -1;
}

// Finds the tumour sites of this body area, the possible answers for the chosen site, and the record that fits them.
TumorStaging::TumorStaging(const TumorStageTable& table, const TumorChoices& made) : choices(made)
{
    const bool isBodyAreaChosen = choices.bodyArea >= 0;
    if (!isBodyAreaChosen)
        return;
    TumorRecords records = FindRecordsForPatient(table, choices);
    sites = ListSites(records);

    const bool isSiteChosen = !choices.site.empty(), isSexChosen = choices.sex != TumorChoices::Either;
    if (isSiteChosen)
        std::erase_if(records, [&](const TumorStage* record) { return record->site != choices.site; });
    const TumorRecords remainingRecords = OfferAnswers(records, isSiteChosen);
    const TumorStage* const chosenRecord = FindChosenRecord(remainingRecords, choices);
    if (isSiteChosen && isSexChosen && chosenRecord) {
        riskKey = chosenRecord->riskKey;
        targetId = chosenRecord->targetId;
    }
}

// Fills in `offers`. Also answers the questions that have only one possible answer, and clears answers that are no
// longer possible. Returns the records that are possible after these answers.
TumorRecords TumorStaging::OfferAnswers(TumorRecords possibleRecords, bool isSiteChosen)
{
    bool arePreviousAnswered = isSiteChosen;   // the user must answer the questions in their order
    for (int question = 0; question < QuestionCount; ++question) {
        const std::vector<String> possibleAnswers = ListPossibleAnswers(possibleRecords, question);
        const bool hasChoice = possibleAnswers.size() != 1;
        offers[question] = {.items = possibleAnswers, .enabled = arePreviousAnswered && hasChoice};

        String& answer = choices.answers[question];
        answer = FindValidAnswer(possibleAnswers, answer);
        if (!answer.empty())
            RemoveImpossible(possibleRecords, question, answer);   // each answer limits those to later questions
        arePreviousAnswered = arePreviousAnswered && !answer.empty();
    }
    return possibleRecords;
}

}
