#include "structures/ScanMark.h"

#include <gtest/gtest.h>

using namespace osmara;

TEST(ScanMark, TellsWhoseScansAre)
{
    struct Person {
        const char *id, *name, *birthDate, *sex, *study;
        const char* typedId = nullptr;   // in the archive, where name and birth date are gone
    };
    const auto markOf = [](const Person& person) {
        ScanMark mark;
        mark.patientId = person.typedId ? person.typedId : person.id;
        mark.patientName = person.typedId ? "Follow-up" : person.name;
        mark.birthDate = person.typedId ? "" : person.birthDate;
        mark.sex = person.sex;
        mark.studyUid = person.study;
        mark.person = StudyKey{{person.id, person.name}, person.study}.DigestPerson();
        mark.slices.resize(3);
        return mark;
    };
    const Person anna{"1", "Schmidt^Anna", "19720103", "F", "1.1"};
    enum Answer { Same, Unknown, Other };
    const struct {
        const char* name;
        Person one, next;
        Answer answer;
    } cases[] = {
        {"her follow-up", anna, {"1", "Schmidt^Anna", "19720103", "F", "1.2"}, Same},
        {"from the archive", anna, {"1", "Schmidt^Anna", "", "F", "1.2", "TK30"}, Same},
        {"her study, sent again with corrections", anna, {"1", "Schmitt^Anna", "19720301", "F", "1.1"}, Unknown},
        {"married since", anna, {"1", "Weiss^Anna", "19720103", "F", "1.2"}, Unknown},
        {"a corrected birth date", anna, {"1", "Schmidt^Anna", "19720301", "F", "1.2"}, Unknown},
        {"nobody knew her name at first", anna, {"1", "Unknown^Woman", "19700101", "O", "1.2"}, Unknown},
        {"a man and a woman of one anonymiser",
         {"0", "Anonymous", "", "F", "1.1"},
         {"0", "Anonymous", "", "M", "1.2"},
         Unknown},
        {"another hospital's number", anna, {"77", "Schmidt^Anna", "19720103", "F", "1.2"}, Other},
        {"another practice's first patient", anna, {"1", "Meier^Karl", "19500607", "M", "1.2"}, Other},
        {"one number for all in the archive",
         {"1", "Schmidt^Anna", "", "F", "1.1", "TK30"},
         {"2", "Meier^Karl", "", "M", "1.2", "TK30"},
         Other},
        {"her namesake, both without a number",
         {"", "Schmidt^Anna", "19720103", "F", "1.1"},
         {"", "Schmidt^Anna", "19500607", "F", "1.2"},
         Other},
        {"without a number", {"", "Schmidt^Anna", "", "F", "1.1"}, {"", "Meier^Ina", "", "F", "1.2"}, Other},
    };
    for (const auto& c : cases) {
        const ScanMark one = markOf(c.one), next = markOf(c.next);
        EXPECT_EQ(one.IsSurelyOfSamePatient(next), c.answer == Same) << c.name;
        EXPECT_EQ(one.IsSurelyOfOtherPatient(next), c.answer == Other) << c.name;
        EXPECT_EQ(next.IsSurelyOfOtherPatient(one), c.answer == Other) << c.name;
    }
}
